/*
 * Builds launches against a bench installation and checks what a run of the agent would be given:
 * its arguments, environment, patch files and tool limits. Most tests write settings or plugins
 * below the bench's root, call buildLaunch, and then find the patches through the paths in the
 * launch's own arguments. The contents must be read before discard is called or the process ends,
 * since either removes the files. The later tests cover that removal, the sweep of files left by
 * other processes, and the settings readers that buildLaunch relies on.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { parse } from 'yaml';
import { codeRoot, runChild } from '#common';
import { readWorkspaceDir } from '#profile';
import { isPrivate } from '#tests/support';
import { runtimeBench } from '../bench.fixture.ts';
import { readRuntimeConfig, resolveApiKey, resolveDsh, resolveModelConfig } from './agent.ts';
import { buildLaunch, type Launch } from './launch.ts';
import { sweepPatchFiles } from './patch-files.ts';

/** The names of the patch files, without what makes them unique. */
function patchesOf({ args }: Launch): string[] {
  // The first argument has none before it, so it can't be taken for a patch.
  const files = args.filter((_, i) => args[i - 1] === '--patch');
  // For example, model.4711-0a1b2c3d.patch.yml becomes model.patch.yml; the lookahead leaves the
  // ending in place.
  return files.map((file) => path.basename(file).replace(/\.\d+-[0-9a-f]+(?=\.patch)/, ''));
}

function rowsOf({ args }: Launch, patch: string): Record<string, unknown>[] {
  // The base name needs only to begin with the given word, because the process id and random mark
  // that follow differ in each run.
  const file = args.find((arg) => path.basename(arg).startsWith(patch))!;
  return parse(fs.readFileSync(file, 'utf8'));
}

/** What an operator may have set for the gateway. */
const SECRETS = Object.fromEntries(
  ['ENGINE_TOKEN', 'IOT_ENGINE_TOKEN', 'MOCK_TOKENS', 'DATA_AUTH_ADMIN_TOKEN', 'APP_SIGN_KEY', 'Db_Password'].map(
    (name) => [name, 'operator'],
  ),
);

test('a turn is launched with its patches in the order in which they win', (t) => {
  const { addPlugin, write, root } = runtimeBench(t, {
    DAVUDOV_DSH_BIN: '/agent.js',
    ...SECRETS,
  });
  // Added before a-tools but expected after it below, so the order of the patches isn't the order
  // of adding.
  addPlugin('b-tools', { provides: { tools: ['two'] }, runtime: { mcp: 'mcp/server', timeoutMs: 660_000 } });
  addPlugin('a-tools', { provides: { tools: ['one'] } });
  // Unquoted, the line break and dash in this model name would begin a second YAML row.
  write('config/model.json', { model: ' "x"\n- id: y ', baseUrl: 'https://model.intern/v1//' });
  const launch = buildLaunch('- 看看', 'pumps', ['--json'], 's-1', '', 'secret');

  // Plugin patches come first and the builtin one last; where two name the same row, the later one
  // wins.
  const tools = ['plugin-a-tools.patch.yml', 'plugin-b-tools.patch.yml', 'tool-present.patch.yml'];
  const always = ['model.patch.yml', 'persona.patch.yml', 'builtin.patch.yml'];
  assert.deepEqual(patchesOf(launch), [...tools, ...always]);
  assert.deepEqual(launch.args.slice(0, 3), [path.resolve('/agent.js'), '--profile', 'headless']);
  // The message stands last, behind the extra arguments, and gains a space so that its dash isn't
  // read as an option.
  assert.deepEqual(launch.args.slice(-4), ['--session-id', 's-1', '--json', ' - 看看']);
  assert.deepEqual(rowsOf(launch, 'model'), [
    { id: 'agent-default-model', config: { provider: 'deepseek-official', model: '"x"\n- id: y' } },
  ]);
  assert.equal(launch.toolLimits.get('two'), 660_000);

  const { env } = launch;
  assert.equal(env.DEEPSEEK_BASE_URL, 'https://model.intern/v1');
  assert.equal(env.DAVUDOV_DATA_KEY, 'secret');
  // The empty permission passed above isn't undefined, so the parameter's default doesn't apply;
  // environmentOf turns it into 'standard'.
  assert.equal(env.DAVUDOV_PERMISSION, 'standard');
  assert.equal(env.DSH_PERMISSION_MODE, 'workspace-write');
  assert.equal(env.DSH_HOME, path.join(root, 'dsh-home'));
  // All the secrets share one value, so a single search covers every name.
  assert.ok(!JSON.stringify(env).includes('operator'), 'the agent never speaks as the operator');
  const anywhere = buildLaunch('x', 'pumps', [], '', 'standard', '', 'full');
  assert.equal(anywhere.env.DSH_PERMISSION_MODE, 'danger-full-access');
});

test('a turn without tools keeps its persona; only a plan turn is told to plan', (t) => {
  const { addPlugin } = runtimeBench(t);
  addPlugin('tools', { provides: { tools: ['one'] } });
  addPlugin('modes', { provides: { modes: ['brief'] }, runtime: {} });
  // JSON turns line breaks into \n escapes, which lets .* in the patterns below reach across the
  // persona's lines.
  const persona = (launch: Launch) => JSON.stringify(rowsOf(launch, 'persona'));
  const always = ['persona.patch.yml', 'builtin.patch.yml'];

  const launch = (options: Parameters<typeof buildLaunch>[8]) =>
    buildLaunch('x', 'pumps', [], '', '', '', 'workspace', '', options);
  // plan outweighs withTools: although a plugin offers a tool, neither its patch nor tool-present
  // is written.
  const plan = launch({ plan: true, withTools: true, mode: 'brief' });
  assert.deepEqual(patchesOf(plan), always);
  assert.match(persona(plan), /本轮回复模式：极简.*交付约定.*\[计划完\]/);
  assert.equal(plan.env.DAVUDOV_AGENT_TOOLS, 'none');
  const off = rowsOf(plan, 'builtin').flatMap(({ id, disabled }) => (disabled ? [id] : []));
  assert.deepEqual(off, ['tool-web', 'tool-bash', 'tool-pwsh', 'tool-goal', 'command-goal', 'goal-round-driver']);
  assert.equal(launch({}).env.DAVUDOV_AGENT_TOOLS, 'all');
  const shorten = launch({ withTools: false });
  assert.deepEqual(patchesOf(shorten), always);
  assert.doesNotMatch(persona(shorten), /计划完/);
  // An empty list selects no plugin but doesn't turn tools off, so tool-present remains.
  const ownList = launch({ plugins: [] });
  assert.deepEqual(patchesOf(ownList), ['tool-present.patch.yml', ...always]);
  assert.match(persona(ownList), /本轮回复模式：标准/);
});

test('the model can say that the chosen workspace is away, and that it works in another one', (t) => {
  const { root, write } = runtimeBench(t, { DAVUDOV_WORKSPACE: undefined });
  const chosen = path.join(root, '站务');
  write('config/workspace.json', { path: chosen });
  // Each call builds a new launch, so the second one notices the folder made in between.
  const persona = () => JSON.stringify(rowsOf(buildLaunch('x', 'pumps'), 'persona'));
  // The path is escaped the way the persona was, without the outer quotes, so that backslashes in
  // it still match.
  assert.ok(persona().includes(`用户选定的工作区 ${JSON.stringify(chosen).slice(1, -1)} 现在打不开`));
  fs.mkdirSync(chosen);
  assert.doesNotMatch(persona(), /现在打不开/);
});

test('when the plugins cannot be put together, one server with every tool stands in', (t) => {
  const { write } = runtimeBench(t, { DAVUDOV_MOCK: 'http://127.0.0.1:9' });
  // A plain file in place of the folder makes loading throw. The persona loads the plugins too, so
  // its patch is absent from the list below; the model's is absent because none is saved.
  write('plugins', 'not a folder');
  const warn = t.mock.method(console, 'warn', () => {});
  const launch = buildLaunch('x', 'pumps');
  assert.deepEqual(patchesOf(launch), ['tools.patch.yml', 'tool-present.patch.yml', 'builtin.patch.yml']);
  assert.match(String(warn.mock.calls[0]!.arguments[0]), /插件装配失败，回退到固定补丁/);
  const [row] = rowsOf(launch, 'tools') as [{ insert: { config: { args: string[]; env: object } }[] }];
  const { args, env } = row.insert[0]!.config;
  assert.match(args[0]!, /packages\/capability\/bin\/mcp-server\.ts$/);
  assert.deepEqual(env, { DAVUDOV_MOCK: 'http://127.0.0.1:9' });
});

test('patch files are private, and none outlives its run', (t) => {
  const { root, write } = runtimeBench(t);
  const launch = buildLaunch('x', 'pumps');
  const file = launch.args[launch.args.indexOf('--patch') + 1]!;
  assert.ok(isPrivate(file));
  launch.discard();
  // The parent process is alive, so its file must stay. This process's own id counts as left over,
  // since the sweep belongs before the first turn.
  const running = `model.${process.ppid}-0a.patch.yml`;
  write(`dsh-home/plugin-x.${process.pid}-0a.patch.yml`, 'left behind');
  write(`dsh-home/plugin-x.${process.pid}-0b.patch.yml.tmp-${process.pid}-0c`, 'half written');
  write(`dsh-home/builtin.patch.yml.tmp-${process.pid}-0d`, 'half written');
  write(`dsh-home/${running}`, 'of a process that runs');
  sweepPatchFiles();
  // The shared builtin.patch.yml names no process, so the sweep finds no owner and keeps it.
  assert.deepEqual(fs.readdirSync(path.join(root, 'dsh-home')).sort(), ['builtin.patch.yml', running]);
});

test('patch files go with the process that wrote them', async (t) => {
  const { root } = runtimeBench(t);
  // The child never calls discard; only the exit hook can remove its files.
  const program = `
    const { buildLaunch } = await import('./packages/runtime/src/launch/launch.ts');
    const { args } = buildLaunch('x', 'pumps');
    console.log(args.filter((arg) => arg.endsWith('.patch.yml')).length);`;
  const run = await runChild(process.execPath, ['--input-type=module', '-e', program], { cwd: codeRoot });
  // Three patches, tool-present, persona and builtin, show that there was something to remove.
  assert.equal(run.stdout, '3\n', run.stderr);
  assert.deepEqual(fs.readdirSync(path.join(root, 'dsh-home')), ['builtin.patch.yml']);
});

test('settings are read where they stand, and damage counts as nothing set', (t) => {
  const { write, root } = runtimeBench(t, { DEEPSEEK_API_KEY: undefined, DAVUDOV_WORKSPACE: '/dev/null/x' });
  const home = process.env.HOME!;
  write('config/workspace.json', { path: '/no/such/folder' });
  assert.equal(readWorkspaceDir(), path.join(home, 'DavudovTarnello/workspace'));
  write('config/workspace.json', { path: root });
  assert.equal(readWorkspaceDir(), root);

  // The bracketed placeholder doesn't count as a key, so the key file is used, without its line
  // break.
  write('config/model.json', { apiKey: '<填这里>', baseUrl: 'HTTP://api.deepseek.com/v1/', model: 'm' });
  fs.mkdirSync(path.join(home, '.dsh/secrets'), { recursive: true });
  fs.writeFileSync(path.join(home, '.dsh/secrets/deepseek.key'), 'from-file\n');
  assert.equal(resolveApiKey(), 'from-file');
  assert.deepEqual(resolveModelConfig(), { baseUrl: 'https://api.deepseek.com/anthropic', model: 'm' });
  write('config/model.json', '{');
  assert.deepEqual(resolveModelConfig(), { baseUrl: '', model: '' });

  // Each row holds what is stored, then the expected stallSeconds and retries. A stall of 10 gives
  // the default 120, not a nearest allowed value, whereas 9 retries are lowered to 5. Numbers
  // given as strings count as unset.
  const limits: [unknown, number, number][] = [
    ['{', 120, 3],
    [{ stallSeconds: 10, retries: 0 }, 120, 3],
    [{ stallSeconds: 30, retries: 9 }, 30, 5],
    [{ stallSeconds: '30', retries: '2' }, 120, 3],
  ];
  for (const [stored, stallSeconds, retries] of limits) {
    write('config/runtime.json', stored);
    assert.deepEqual(readRuntimeConfig(), { stallSeconds, retries });
  }

  // With nothing bundled, the machine's path is reported even though no file is there; exists
  // tells the difference.
  assert.deepEqual(resolveDsh(), { bin: path.join(home, '.dsh/app/bin/dsh.js'), source: 'machine', exists: false });
  write('dsh/package.json', { bin: { dsh: 'cli.js' } });
  const bin = write('dsh/cli.js', '');
  assert.deepEqual(resolveDsh(), { bin, source: 'bundled', exists: true });
});
