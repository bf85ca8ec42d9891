#!/usr/bin/env node
import '../dist/varlo-bridge.js'
