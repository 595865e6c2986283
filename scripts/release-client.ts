// Makes a release of the client, from its installer to the website:
//   node scripts/run.mjs scripts/release-client.ts -Version 1.2.0 -File qz-tarnello-1.2.0-win-x64.exe -Notes … -Changelog "feat: …|fix: …"
import fs from 'node:fs';
import path from 'node:path';
import { sha256File } from '#artifact';
import { checkSettings, currentCommit, RunFailure, type RunOptions, readOptions } from './release/options.ts';
import { fetchSecrets, removeOldSecrets, type Secrets } from './release/secrets.ts';
import { runTool } from './release/tools.ts';
import { installerName, verifyAll } from './release/verify.ts';

/**
 * A relative path like this one is resolved against the code root by runTool, wherever the run was
 * started.
 */
const TOOL = 'tools/release-cli.ts';
/** The storage's tool refuses larger files, by which time the build has been registered. */
const MOST_UPLOAD_BYTES = 300 << 20;
const GATES = 'install,security,function,ux,docs';

const say = (text: string) => console.log(`[release] ${text}`);

/**
 * The order matters: whatever can be refused is refused before publish, because registration can't
 * be undone by running again. Publishing comes before the website, so the site doesn't name a
 * version that can't be downloaded yet.
 */
async function run(options: RunOptions): Promise<void> {
  const { version, file, skipPublish, skipSite, dryRun } = options;
  const name = path.basename(file);
  // Needs neither a version nor an installer, and returns before any credentials are fetched.
  if (options.verifyOnly) {
    checkSettings(options);
    return verifyAll(options, name, say);
  }
  if (!version) throw new RunFailure('必须给 -Version');
  if (!skipPublish && !file) throw new RunFailure('必须给 -File（安装包路径）');
  // An installer that is given gets checked even when publishing is skipped, since the website
  // takes its size and checksum from it.
  if (file) await describe(options, name);
  // Leaves before the settings are checked, so a dry run works without keys, addresses or
  // credentials.
  if (dryRun) return;
  checkSettings(options);
  const secrets = await fetchSecrets();
  if (skipPublish) say('跳过发布台/R2（-SkipPublish）');
  else await publish(options, name, secrets);
  if (!skipSite) await updateSite(options, secrets);
  await verifyAll(options, name, say);
  say(`完成：${version} 已发布、R2 可下载、官网已同步。`);
}

/**
 * Throws when the installer is missing, misnamed or too large to upload; otherwise prints its size
 * and checksum, and for a dry run also the plan.
 */
async function describe({ version, file, dryRun, skipPublish }: RunOptions, name: string): Promise<void> {
  if (!fs.existsSync(file)) throw new RunFailure(`文件不存在：${file}`);
  const expected = installerName(version);
  if (name !== expected) {
    throw new RunFailure(`安装包文件名必须是 ${expected}（唯一制品名；不要再复制 Tarnello-Setup-*.exe）`);
  }
  const { size } = fs.statSync(file);
  // The limit belongs to the upload, so it doesn't apply when publishing is skipped. A file of
  // exactly 300 MiB still passes.
  if (size > MOST_UPLOAD_BYTES && !skipPublish) {
    const shown = (size / 1048576).toFixed(1);
    throw new RunFailure(`安装包有 ${shown} MiB，R2 上传工具最多 300 MiB：请在发布台上传，再用 S3 工具放进存储`);
  }
  const sha256 = await sha256File(file);
  say(`产物 ${name} · ${size} B · sha256 ${sha256.slice(0, 12)}…`);
  if (!dryRun) return;
  const shown = `${(size / 1048576).toFixed(1)} MB`;
  say(
    `DRY RUN：将登记 ${version}，上传 R2 artifacts/${version}/${name}，提交审核并发布；官网写 ${version} / ${shown} / ${sha256}`,
  );
}

/**
 * Registers the build, uploads the file, then submits and approves it. Approval comes last so that
 * the feed names the installer only once it lies in the storage. Each step throws on failure,
 * which keeps the later ones from running.
 */
async function publish(options: RunOptions, name: string, secrets: Secrets): Promise<void> {
  const { version, file, notes, changelog, api, signKey, wrangler } = options;
  // The build number is fixed, so 1.2.0 is registered as 1.2.0-dev.1 each time.
  const build = `${version}-dev.1`;
  const env = { RELEASE_TOKEN: secrets.RELEASE_ADMIN_TOKEN };
  say('1/4 登记发布台账');
  // Git is asked only when no commit was given, so a folder without a repository works with
  // -Commit.
  const about = ['--commit', options.commit || currentCommit(), '--notes', notes, '--changelog', changelog];
  const registration = ['--file', file, '--version', build, ...about, '--key', signKey, '--actor', 'lead'];
  await runTool(TOOL, ['register', '--api', api, ...registration], '登记失败', { env });

  say('2/4 上传 R2');
  const object = ['r2', 'object', 'put', `davudov-release/artifacts/${version}/${name}`, '--file', file, '--remote'];
  await runTool(wrangler, object, 'R2 上传失败', { env: accountOf(secrets, secrets.CF_R2_TOKEN) });

  say('3/4 提交审核并发布');
  const submission = ['submit', '--api', api, '--version', build, '--actor', 'lead'];
  // With read, the tool's output comes back as text: the name of the candidate, such as
  // 1.2.0-rc.1, which the review needs in place of the build's name.
  const candidate = await runTool(TOOL, submission, '提交失败', { env, read: true });
  const verdict = ['--decision', 'approve', '--reviewer', 'lead', '--gates', GATES];
  await runTool(TOOL, ['review', '--api', api, '--version', candidate, ...verdict], '审核发布失败', { env });
}

async function updateSite(options: RunOptions, secrets: Secrets): Promise<void> {
  const { version, file, notes, siteDir, siteProject, downloadBase, wrangler } = options;
  say('4/4 官网同步（数据由 packaging/sync-client-site 只改客户端字段；部署单独跑 wrangler）');
  const data = ['-Version', version, '-Exe', file, '-Notes', notes, '-SiteDir', siteDir];
  const env = { RELEASE_DOWNLOAD_BASE: downloadBase };
  await runTool('packaging/sync-client-site.ts', data, '官网数据/构建失败', { env });
  // The path is made absolute because the tool starts inside siteDir, where a relative one would
  // point elsewhere.
  const pages = ['pages', 'deploy', path.resolve(siteDir, 'dist'), '--project-name', siteProject, '--branch', 'main'];
  await runTool(wrangler, pages, '官网部署失败', { cwd: siteDir, env: accountOf(secrets, secrets.CF_PAGES_TOKEN) });
}

/**
 * Each call of the tool gets one token: the storage's for the upload, the website's for the
 * deployment.
 */
const accountOf = ({ CF_ACCOUNT_ID }: Secrets, token: string) => ({
  CLOUDFLARE_API_TOKEN: token,
  CLOUDFLARE_ACCOUNT_ID: CF_ACCOUNT_ID,
});

try {
  await run(readOptions(process.argv.slice(2), process.env));
} catch (error) {
  // Expected failures end as one line and exit code 1; anything else keeps its stack trace.
  if (!(error instanceof RunFailure)) throw error;
  console.error(`[release] ${error.message}`);
  // Setting the code instead of calling process.exit lets the finally block run.
  process.exitCode = 1;
} finally {
  removeOldSecrets();
}
