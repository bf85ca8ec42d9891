#!/usr/bin/env node
import '../dist/varlo.js'
