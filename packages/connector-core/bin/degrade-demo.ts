#!/usr/bin/env node
import { degradeDemo } from '../src/tools/degrade-demo.ts';
import { runTool } from '../src/tools/run-tool.ts';

// Hands `degradeDemo` to `runTool` under its command name and waits.
await runTool('degrade-demo', degradeDemo);
