#!/usr/bin/env node
import '../dist/varlo-mcp.js'
