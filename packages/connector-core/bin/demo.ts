#!/usr/bin/env node
import { demo, tellDetails } from '../src/tools/demo.ts';
import { runTool } from '../src/tools/run-tool.ts';

// Besides `demo`, this tool hands `runTool` a second function, `tellDetails`.
await runTool('demo', demo, tellDetails);
