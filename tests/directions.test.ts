import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';

const MODULE = /(?:from|import) '([^']+)'/g;
const FACES = ['#common/', '#contracts/', '#kit/', '#tests/'];

/** The package or service that a file belongs to, such as `packages/audit`. */
const homeOf = (file: string) => file.split('/').slice(0, 2).join('/');

test('imports go one way: apps and services to packages, and to a package’s face', () => {
  const { imports } = JSON.parse(fs.readFileSync(path.join(codeRoot, 'package.json'), 'utf8'));
  const faults: string[] = [];
  for (const file of fs.globSync('{packages,services,apps,plugins,connectors}/**/*.ts', { cwd: codeRoot })) {
    if (file.includes('node_modules') || /\.(test|fixture)\.ts$/.test(file)) continue;
    for (const [, name] of fs.readFileSync(path.join(codeRoot, file), 'utf8').matchAll(MODULE)) {
      const isPath = name!.startsWith('.');
      const target = isPath ? path.join(path.dirname(file), name!) : String(imports[name!] ?? '').slice(2);
      const home = homeOf(target);
      const outside = isPath && home !== homeOf(file);
      const deep = name!.startsWith('#') && !imports[name!] && !FACES.some((face) => name!.startsWith(face));
      const upwards = file.startsWith('packages/') && /^(services|apps)\//.test(target);
      if (outside || deep || upwards || name!.startsWith('#tests/')) faults.push(`${file} imports ${name}`);
    }
  }
  assert.deepEqual(faults, []);
});
