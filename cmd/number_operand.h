#pragma once
#include "shell/numbers.h"
