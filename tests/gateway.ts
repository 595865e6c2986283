import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { codeRoot } from '#common';
import { asking, endAfter, startProgram, type TestService } from './service.ts';
import { freePort, tempDir } from './support.ts';

export interface TestGateway extends Pick<TestService, 'url' | 'output' | 'kill' | 'stop' | 'get' | 'send'> {
  /** The install folder of this gateway alone, with the shipped plugins in it. */
  install: string;
  userData: string;
  workspace: string;
  /** Starts it again over the same folders, on another port. */
  restart(): Promise<TestGateway>;
}

/** Starts the real gateway on a free port, over folders of the test's own; `env` comes on top of its settings. */
export async function startGateway(t: TestContext, env: Record<string, string> = {}): Promise<TestGateway> {
  const folder = tempDir(t);
  const install = path.join(folder, 'install');
  fs.mkdirSync(install);
  if (fs.existsSync(path.join(codeRoot, 'plugins'))) {
    fs.cpSync(path.join(codeRoot, 'plugins'), path.join(install, 'plugins'), { recursive: true });
  }
  // What comes with the program: modules of the copied plugins import its packages, apps begin as its templates.
  for (const name of ['package.json', 'packages', 'node_modules', 'templates'])
    fs.symlinkSync(path.join(codeRoot, name), path.join(install, name));
  return launch(t, folder, env);
}

async function launch(t: TestContext, folder: string, env: Record<string, string>): Promise<TestGateway> {
  const [install, userData, workspace] = ['install', 'user', 'workspace'].map((name) => path.join(folder, name)) as [
    string,
    string,
    string,
  ];
  const program = startProgram(
    path.join(codeRoot, 'services/mock/src/server.ts'),
    {
      PATH: process.env.PATH,
      HOME: folder,
      TMPDIR: process.env.TMPDIR,
      MOCK_PORT: String(await freePort()),
      DAVUDOV_INSTALL_DIR: install,
      DAVUDOV_USERDATA: userData,
      DAVUDOV_WORKSPACE: workspace,
      ...env,
    },
    install,
  );
  endAfter(t, program);
  const url = (await program.line(/listening on (http:\S+)/))[1]!;
  return {
    url,
    install,
    userData,
    workspace,
    output: program.output,
    kill: program.kill,
    stop: program.stop,
    restart: async () => {
      await program.kill();
      return launch(t, folder, env);
    },
    ...asking(url),
  };
}
