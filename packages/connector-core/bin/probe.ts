#!/usr/bin/env node
import { probe } from '../src/tools/probe.ts';
import { runTool } from '../src/tools/run-tool.ts';

// Hands `probe` to `runTool` under its command name and waits.
await runTool('probe', probe);
