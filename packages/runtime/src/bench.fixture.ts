import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { setEnv, tempDir } from '#tests/support';

export interface Bench {
  /** The install folder; nothing is installed in it yet. */
  root: string;
  workspace: string;
  /** Writes a file of the install folder, JSON for anything but a text. */
  write(name: string, content: unknown): string;
  /** Installs a tool plugin whose server is an empty file. */
  addPlugin(id: string, manifest?: object): void;
  /** Puts a program of the test's own in the place of the agent runtime. `say` writes one line of its output. */
  agent(program: string): void;
}

/** Folders of the test's own for everything that a turn reads and writes. */
export function runtimeBench(t: TestContext, env: Record<string, string | undefined> = {}): Bench {
  const folder = tempDir(t);
  const [root, workspace] = [path.join(folder, 'install'), path.join(folder, 'workspace')];
  fs.mkdirSync(root);
  setEnv(t, {
    HOME: folder,
    USERPROFILE: folder, // the same on Windows
    DAVUDOV_INSTALL_DIR: root,
    DAVUDOV_WORKSPACE: workspace,
    DEEPSEEK_API_KEY: 'key',
    ...Object.fromEntries(['DAVUDOV_DSH_BIN', 'DAVUDOV_DSH_HOME', 'DAVUDOV_MOCK'].map((name) => [name, undefined])),
    ...env,
  });
  const write: Bench['write'] = (name, content) => {
    const file = path.join(root, name);
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
    return file;
  };
  return {
    root,
    workspace,
    write,
    addPlugin(id, manifest = {}) {
      const runtime = { mcp: 'mcp/server' };
      write(`plugins/${id}/manifest.json`, { id, version: '1.0.0', kind: 'tool', title: id, runtime, ...manifest });
      write(`plugins/${id}/mcp/server`, '');
    },
    agent(program) {
      const say = 'const say = (line) => process.stdout.write(JSON.stringify(line) + "\\n");';
      process.env.DAVUDOV_DSH_BIN = write('agent.mjs', `import fs from 'node:fs';\n${say}\n${program}`);
    },
  };
}
