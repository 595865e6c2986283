#!/usr/bin/env node
import { runTool } from '../src/command-line.ts';
import { pack } from '../src/pack.ts';

// Makes pack a command by handing it to runTool.
runTool(pack);
