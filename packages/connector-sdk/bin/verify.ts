#!/usr/bin/env node
import { runTool } from '../src/command-line.ts';
import { verify } from '../src/verify.ts';

// Makes verify a command by handing it to runTool.
runTool(verify);
