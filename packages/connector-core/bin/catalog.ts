#!/usr/bin/env node
import { printCatalog } from '../src/tools/catalog.ts';
import { runTool } from '../src/tools/run-tool.ts';

// Hands `printCatalog` to `runTool` under its command name and waits.
await runTool('catalog', printCatalog);
