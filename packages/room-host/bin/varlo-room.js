#!/usr/bin/env node
import '../dist/varlo-room.js'
