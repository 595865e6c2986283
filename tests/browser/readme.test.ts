/*
 * Follows the README's first steps literally: commands, questions and addresses are cut out of its
 * text and used in a fresh copy of the project, so a change to that section changes the test. A
 * scripted model replaces the real one, while the gateway, the pages and the approval command run
 * as separate processes. The single test passes through them in the reader's order, from the
 * missing model key to the audit, and finally starts everything a second time.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot, killTree } from '#common';
import { readJsonBody } from '#server';
import { type ModelStep, modelScript, startModel } from '../doubles/model.ts';
import { freePort, serve, tempDir, until } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, questions, status } from './chat-page.ts';

const README = fs.readFileSync(path.join(codeRoot, 'README.md'), 'utf8');
/**
 * Takes what lies between that heading and the next one of the same level. If the heading is
 * renamed there is no match, and the file fails on loading.
 */
const [, FIRST_MINUTES] = /## The first five minutes(.*?)\n## /s.exec(README)!;
/** What the reader is told to type there, in its order. */
const [START, LEVEL, SWITCH, APPROVE, AUDIT] = [
  ...FIRST_MINUTES!.matchAll(/```\n\s*(?<command>.+?)\n\s*```|`(?<text>[^`\n]+)`/g),
].map(({ groups }) => groups!.command ?? groups!.text) as [string, string, string, string, string];

const PUMP = 'K0801AB-DUV-01-02';

test('the README leads from the start to a level that was read and a write that was approved', async (t) => {
  // Keyed by the README's own questions, so the model knows its steps by the text that the user
  // types.
  const model = await startThinkingModel(t, {
    [LEVEL]: [[{ tool: 'device_list' }], [{ tool: 'device_get_properties', input: { deviceCode: PUMP } }], '1.42 米。'],
    [SWITCH]: [
      { tool: 'device_set_property', input: { deviceCode: PUMP, code: 'APumpStartStopControl', value: 0 } },
      '已提交，等待审批。',
    ],
  });
  const shell = await freshCheckout(t);
  const started = shell(START);
  const [address] = await started.says(/http:\S+shell\.html/);
  const page = await openPage(t, address!);
  await page.getByText('演示 · 设备是模拟的').waitFor();
  const inside = page.frameLocator('#frame');
  const ask = async (question: string) => {
    await inside.locator('#input').fill(question);
    await inside.locator('#input').press('Enter');
  };

  // This question is also the one that must be back in the input after the settings are saved,
  // where Enter alone sends it.
  await ask(LEVEL); // too early: no model is set up yet
  await inside.getByText('去填模型密钥').waitFor();
  await page.locator('#statText').getByText('模型与密钥').click();
  await inside.locator('#apiKey').fill('sk-newcomer-0001');
  await inside.locator('#baseUrl').fill(model.url);
  await inside.getByText('保存', { exact: true }).click();
  await inside.getByText('已保存，下一次对话生效').waitFor();
  await page.getByRole('button', { name: '新工作' }).click();
  await inside.locator('.empty-state').waitFor();
  assert.equal(await inside.locator('#input').inputValue(), LEVEL, 'the question came back');
  await inside.locator('#input').press('Enter');
  await status(inside).getByText('已完成').waitFor();
  assert.match(await answers(inside).innerText(), /1\.42/);
  // Looks at what the model was sent last: the reading must have reached it as a tool result, as
  // the answer with 1.42 is scripted and would appear regardless.
  assert.match(JSON.stringify(model.requests.at(-1)!.body.messages), /潜污泵03-12.*液位（WaterLevel）= 1\.42 m/);

  await ask(SWITCH);
  await answers(inside).getByText('等待审批').waitFor();
  assert.match(await questions(inside).last().innerText(), /03-12/);
  const card = inside.locator('.approval-card');
  await card.getByText(APPROVE, { exact: true }).waitFor();
  assert.doesNotMatch(await card.innerText(), /去审批|不可完成/, 'there is no workbench to go to');
  // The approval is given in a second terminal of the same checkout, while the first keeps the
  // services running.
  const approving = shell(APPROVE);
  await approving.says(/APumpStartStopControl = 0 on K0801AB-DUV-01-02/);
  // Answers the prompt and closes the input, so the command cannot go on waiting for more.
  approving.child.stdin!.end('y\n');
  await approving.says(/Approved: executed/);

  // The README names the usual port; the copy runs on a free one, so that part of the address is
  // exchanged.
  const log = await openPage(t, AUDIT.replace('18090', started.pagesPort));
  // The write is expected twice, first held back for approval and then carried out.
  for (const entry of [/get_properties .*success/, /set_property .*approval_required/, /set_property .*success/]) {
    await log.getByRole('row', { name: entry }).waitFor();
  }

  const gateway = `http://127.0.0.1:${started.gatewayPort}`;
  await page.request.post(`${gateway}/apps/from-template`, { data: { template: 'pump-card', name: 'pump' } });
  const preview = await openPage(t, `${gateway}/apps/pump/file?path=index.html`);
  await preview.locator('#level').getByText('1.42').waitFor();

  // The services are still up, so a second start has to say so and name the process that holds the
  // port.
  const again = shell(START);
  await again.says(/^Tarnello runs already: http/);
  await again.says(new RegExp(`^Port ${started.gatewayPort} is taken by .*server\\.ts \\(process \\d+\\)`));
});

/** A model endpoint that knows what to do for each question, as a real one would. */
async function startThinkingModel(t: TestContext, scripts: Record<string, (ModelStep | ModelStep[])[]>) {
  const model = await startModel(t);
  const { url } = model;
  // Puts a server in front of the model and changes `url` on the returned object, so callers reach
  // the model through it. The real address was taken out before and is used for forwarding.
  model.url = await serve(t, async (req, res) => {
    const read = await readJsonBody(req);
    let body = JSON.stringify(read.ok && read.value);
    for (const [question, script] of Object.entries(scripts)) {
      // The body is JSON text, so the script is escaped as a JSON string and loses its outer
      // quotes before it is put in. The replacement is a function because `$` in a plain string
      // would have a special meaning.
      body = body.replaceAll(question, () => JSON.stringify(`${question} ${modelScript(...script)}`).slice(1, -1));
    }
    const headers = { 'x-api-key': String(req.headers['x-api-key']), 'anthropic-version': '2023-06-01' };
    const reply = await fetch(url + req.url, { method: 'POST', headers, body });
    res.writeHead(reply.status, { 'content-type': reply.headers.get('content-type')! });
    res.end(Buffer.from(await reply.arrayBuffer()));
  });
  return model;
}

/** A copy of the project as it is before its first start, but for the packages, and a terminal in it. */
async function freshCheckout(t: TestContext) {
  const folder = tempDir(t);
  const home = path.join(folder, 'tarnello');
  // Tested against the path relative to the project, so `config/model.json` and
  // `apps/web/public/js` stay behind while other files under `config` are copied. Settings or
  // built scripts of the developer would otherwise hide a step that the README forgot.
  const made = /^(node_modules|var|dsh-home|\.git|.*\/public\/js|config\/(auth|brand|model|runtime|services)\.json)$/;
  fs.cpSync(codeRoot, home, { recursive: true, filter: (place) => !made.test(path.relative(codeRoot, place)) });
  fs.symlinkSync(path.join(codeRoot, 'node_modules'), path.join(home, 'node_modules'));
  const [gatewayPort, pagesPort] = [String(await freePort()), String(await freePort())];
  const { PATH, TMPDIR } = process.env;
  // A short list instead of the whole environment, so that keys and settings of the person running
  // the tests do not reach the commands. The home folder is the temporary one as well.
  const env = { PATH, TMPDIR, HOME: folder, MOCK_PORT: gatewayPort, WEB_PORT: pagesPort };
  return (command: string) => {
    // Detached gives the shell a process group of its own, apart from that of the test; whatever
    // it started is ended by `killTree` after the test.
    const child = spawn(command, { cwd: home, env, shell: true, detached: true });
    t.after(() => killTree(child));
    return { child, gatewayPort, pagesPort, says: listener(child) };
  };
}

function listener(child: ChildProcess) {
  let printed = '';
  const take = (text: string) => {
    printed += text;
  };
  // Decoding in the stream keeps a Chinese character whole when its bytes arrive in two chunks.
  for (const stream of [child.stdout!, child.stderr!]) stream.setEncoding('utf8').on('data', take);
  return async (pattern: RegExp) => {
    // With the `m` flag `^` fits the start of any line. The search covers everything printed so
    // far, so asking late does not miss a line; if it never comes, the failure shows the output.
    const line = new RegExp(pattern, 'm');
    await until(String(pattern), () => line.test(printed)).catch((fault) => assert.fail(`${fault}\n${printed}`));
    return line.exec(printed)!;
  };
}
