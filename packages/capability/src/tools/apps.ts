/*
 * Lists the workspace's apps, registers a revision of one, or reports how its adopted version
 * stands against its newest revision. A call enters through the dispatcher, which picks the tool
 * by name and turns whatever it throws into a failure text with a next step. The tools check their
 * arguments before they ask the gateway, then build Chinese text from loosely typed replies, with
 * fallbacks for fields that are absent. No state is kept between calls.
 */
import { asRecord, describeError, isRecord, recordsIn, textOf } from '#common';
import { appAdoption, appRevisions, listApps, reviseApp } from '#contracts/app-work';
import { adoptedLabel, countFiles, fmtBytes, fmtTime, vLabel } from './app-text.ts';
import { askGateway, type Gateway, GatewayError } from './gateway.ts';
import { fail, type ToolArguments, type ToolResult, texts } from './result.ts';
import { type Data, isEmpty } from './values.ts';

type AppTool = (gateway: Gateway, args: ToolArguments) => Promise<ToolResult>;

/**
 * The functions are declared further down; hoisting makes them available when this map is built.
 */
const APP_TOOLS: ReadonlyMap<string, AppTool> = new Map([
  ['app_list', tellApps],
  ['app_deliver', deliverApp],
  ['app_status', appStatus],
]);

/**
 * Added after a new revision and after an unchanged one alike, since publishing still needs the
 * user in both cases.
 */
const RELEASE_HINT = '右侧成果台可预览；要发布需要用户点「纳管到我的应用」，再在我的应用里提交发布申请。';

/** Runs one of the tools around the apps of the workspace. They register and report; only the user publishes. */
export async function callAppTool(gateway: Gateway, tool: string, args: ToolArguments): Promise<ToolResult> {
  const run = APP_TOOLS.get(tool);
  if (!run) return fail(`未知工具：${tool}`);
  try {
    // The `await` matters: without it a rejected promise would leave this function without passing
    // through the catch below.
    return await run(gateway, args);
  } catch (error) {
    const words = describeError(error);
    if (!(error instanceof GatewayError)) {
      return fail(`应用工具执行失败：${words}。可先调用 app_list 确认应用是否存在后重试。`);
    }
    // Other gateway errors, such as the 400 for an empty app, already say enough. A 404 gets the
    // folder to look at as well.
    if (error.status !== 404) return fail(words);
    const name = args.name ?? '';
    return fail(
      `应用「${name}」不在工作区，先确认目录 <工作区>/apps/${name}/ 是否存在，或先调用 app_list 查看已有应用。\n${words}`,
    );
  }
}

async function tellApps(gateway: Gateway): Promise<ToolResult> {
  const apps = recordsIn((await askGateway(gateway, listApps)).apps);
  if (apps.length === 0) {
    return texts(
      '工作区还没有应用。\n应用放在 <工作区>/apps/<appId>/（app.json + index.html + 静态资源），生成或改完后调用 app_deliver 登记修订。',
    );
  }
  return texts([`工作区 ${apps.length} 个应用：`, ...apps.map(appLine)].join('\n'));
}

function appLine(app: Data): string {
  const manifest = asRecord(app.manifest);
  const name = app.name || manifest.appId || '(未命名)';
  const type = app.type || manifest.type || '应用';
  // With `??` a `latestRev` of 0 is kept and read as no revision; the length of the list counts
  // when the field is absent.
  const rev = app.latestRev ?? (Array.isArray(app.revisions) ? app.revisions.length : 0);
  const revision = Number(rev) > 0 ? `修订 ${vLabel(rev)}` : '尚无修订';
  const adopted = adoptedLabel(app.adopted);
  return `- ${name}（${type}，${countFiles(app.files)} 文件，${revision}，${adopted ? `已纳管 ${adopted}` : '未纳管'}）`;
}

async function deliverApp(gateway: Gateway, args: ToolArguments): Promise<ToolResult> {
  const name = appNameOf(args);
  if (!name) return fail('缺少应用 id：app_deliver 需要 name（工作区 apps/<appId>/ 的目录名）。');
  // A summary that is not a text counts as missing, and so does one made of blanks.
  const summary = typeof args.summary === 'string' ? args.summary.trim() : '';
  if (!summary) return fail('缺少 summary：请用一句话说清这一版改了什么，例如「新增水位趋势图与超限告警」。');
  // The name goes into the address and the summary into the body.
  const made = await askGateway(gateway, reviseApp, { name }, { summary });
  const rev = vLabel(made.rev);
  const sha256 = textOf(made.sha256);
  // Becomes empty when the reply has no hash, so the size then opens the bracket without a stray
  // comma.
  const digest = sha256 && `sha256 ${sha256.slice(0, 4)}…，`;
  const snapshot = `${digest}${fmtBytes(made.bytes)}，${countFiles(made.files)} 文件`;
  const text =
    made.unchanged === true
      ? `应用 ${name} 内容与已有修订一致，没有产生新修订（仍是 ${rev || '最新修订'}，${snapshot}）。要改就需要先修改代码再登记。`
      : `已登记修订 ${rev}（${snapshot}，摘要：${textOf(made.summary) || summary}）。`;
  return texts(text + RELEASE_HINT);
}

async function appStatus(gateway: Gateway, args: ToolArguments): Promise<ToolResult> {
  const name = appNameOf(args);
  if (!name) return fail('缺少应用 id：app_status 需要 name（工作区 apps/<appId>/ 的目录名）。');
  // Both questions go out together. If either fails, the whole report fails and `callAppTool`
  // words the error.
  const [{ adopted }, reply] = await Promise.all([
    askGateway(gateway, appAdoption, { name }),
    askGateway(gateway, appRevisions, { name }),
  ]);
  const revisions = recordsIn(reply.revisions);
  // 0 stands for an app without any revision
  const latest = (isRecord(reply.latest) ? reply.latest.rev : reply.latest) || revisions.at(-1)?.rev;
  // Numbers are compared as text, so 2 and '2' match. Without a match the last entry is taken, and
  // an empty list leaves `undefined`, which drops the line.
  const newest = revisions.find(({ rev }) => String(rev) === String(latest)) ?? revisions.at(-1);
  return texts(
    [
      `应用 ${name}`,
      ...adoptionLines(adopted, latest),
      revisions.length
        ? `修订数：${revisions.length} 个，最新 ${vLabel(latest)}`
        : '修订数：0 个——生成或改完应用后调用 app_deliver 登记。',
      ...(newest ? [newestLine(newest)] : []),
    ].join('\n'),
  );
}

function adoptionLines(adopted: unknown, latest: unknown): string[] {
  if (!adopted) {
    return ['纳管版本：未纳管——用户还没点「纳管到我的应用」，所以在我的应用里看不到它，也不能提交发布申请。'];
  }
  const { rev, at } = asRecord(adopted);
  const label = adoptedLabel(adopted) || '已纳管';
  // Empty parts are filtered out before joining: rev 1 with a time gives `rev 1，2026-12-21 09:05`,
  // and with neither the brackets vanish.
  const meta = [isEmpty(rev) ? '' : `rev ${rev}`, fmtTime(at)].filter(Boolean).join('，');
  const lines = [`纳管版本：${label}${meta && `（${meta}）`}`];
  // Without any revision there is nothing to compare, so the state line is left out.
  if (isEmpty(latest)) return lines;
  const tag = isEmpty(rev) ? '' : `v${rev}`;
  // An adopted rev 1 gives the tag `v1`. With newest revision 1 the two match; with 2 the text
  // below reports v2 as pending.
  if (tag && vLabel(latest) === tag) return [...lines, '纳管状态：已纳管版本与最新修订相同，没有待发布的新改动。'];
  const pending = `后有新修订 ${vLabel(latest)} 未纳管，发布前需要用户重新纳管。`;
  return [...lines, `纳管状态：已纳管 ${tag || label}，${pending}`];
}

function newestLine({ rev, summary, at, frozen }: Data): string {
  const parts = [summary ? `「${summary}」` : '', fmtTime(at), frozen === true ? '已冻结' : ''].filter(Boolean);
  return `最近修订：${vLabel(rev)}${parts.length ? ` ${parts.join('，')}` : ''}`;
}

function appNameOf({ name }: ToolArguments): string {
  // Outer slashes go and inner ones stay: `/demo/` becomes `demo`, and `/` becomes empty, which
  // callers report as a missing id.
  const folder = typeof name === 'string' ? name.trim().replace(/^\/+|\/+$/g, '') : '';
  return folder === '.' || folder === '..' ? '' : folder; // in an address they would lead to another route
}
