// node scripts/run.mjs scripts/check-embed.ts [<root>] [--json]
// Tells where a page of the client uses what only the desktop program or the server's runtime has. Pages reach the
// outside by HTTP and by `davudovShell` alone, so that any other window or browser can show them.
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, describeError } from '#common';
import { chatModules } from './lib/chat-source.ts';
import { readRootAndJson } from './lib/source-checks.ts';
import { UI_POLISH_PARTS } from './lib/ui-polish-parts.ts';

interface Rule {
  id: string;
  pattern: RegExp;
  hint: string;
  /** Looks for a name in quotes, so strings are left in. */
  readsStrings?: boolean;
}

const RULES: Rule[] = [
  { id: 'runtime.load', pattern: /\brequire\s*\(/, hint: '页面不能这样加载模块：对外只有 HTTP 和页面协议' },
  {
    id: 'host.ipc',
    pattern: /\b(bindingCalled|addBinding|tarnelloHost\s*\()/,
    hint: '桌面程序自己的消息通道，换一个外壳就失效',
  },
  { id: 'host.global', pattern: /\bwindow\s*\.\s*tarnelloHost\b/, hint: '只有桌面程序注入的脚本才有这个全局对象' },
  {
    id: 'host.api',
    pattern: /\bhostPlatform\s*\.\s*(claim|openWindow|createTray|notify|showMessage|chooseSaveFile|copyImage|open)\b/,
    hint: '直接调用了桌面程序的接口',
  },
  {
    id: 'runtime.process',
    pattern: /\bprocess\s*\.\s*(env|platform|versions|argv|exit|cwd|pid)\b/,
    hint: '浏览器里没有运行时的 process',
  },
  {
    id: 'runtime.import',
    pattern:
      /(?:\brequire\s*\(\s*|\bfrom\s*)(['"])(?:(?:node:)?(?:fs|path|child_process)(?:\/\w+)?|[^'"]*\/desktop\/[^'"]*)\1/,
    hint: '引入了运行时或桌面程序的模块',
    readsStrings: true,
  },
  {
    id: 'host.switch',
    pattern: /\b(grantUniveralAccess|includeCommandLineAPI)\s*[:=]\s*true\b/,
    hint: '在页面里打开了危险的宿主开关',
  },
];

export interface EmbedViolation {
  file: string;
  line: number;
  rule: string;
  hint: string;
  text: string;
}

export interface EmbedReport {
  root: string;
  files: number;
  violations: EmbedViolation[];
}

export function checkEmbed(root: string): EmbedReport {
  const folder = path.join(path.resolve(root), 'apps/web/public');
  const files = pageFiles(folder);
  const violations = files.flatMap((file) => {
    const source = fs.readFileSync(path.join(folder, file), 'utf8');
    return findingsIn(source).map((finding) => ({ file: path.posix.join('apps/web/public', file), ...finding }));
  });
  return { root: path.resolve(root), files: files.length, violations };
}

/** By their paths from the public folder: the documents, what they look like, and the scripts that pages are built of. */
function pageFiles(folder: string): string[] {
  const documents = fs.readdirSync(folder).filter((name) => /\.(html|js)$/i.test(name));
  const styles = UI_POLISH_PARTS.filter((name) => fs.existsSync(path.join(folder, name)));
  const others = fs
    .globSync('**/*.ts', { cwd: path.join(folder, '../pages') })
    .map((name) => name.replaceAll('\\', '/'))
    .filter((name) => !name.startsWith('chat/') && !/\.(test|fixture)\.ts$/.test(name))
    .map((name) => `../pages/${name}`);
  return [...documents.sort(), ...styles, ...chatModules(folder), ...others.sort()];
}

function findingsIn(source: string): Omit<EmbedViolation, 'file'>[] {
  const lines = source.split('\n');
  const [code, withStrings] = [stripNoise(source), stripNoise(source, true)].map((text) => text.split('\n'));
  return lines.flatMap((_, index) =>
    RULES.filter(({ pattern, readsStrings }) => pattern.test((readsStrings ? withStrings : code)![index]!)).map(
      ({ id, hint, readsStrings }) => {
        const text = (readsStrings ? withStrings : code)![index]!;
        return { line: index + 1, rule: id, hint, text: text.trim().slice(0, 100) };
      },
    ),
  );
}

/**
 * The text with blanks in place of comments and strings, line for line. It knows neither escapes nor what stands
 * between `${` and `}`: the types of the pages find what it overlooks.
 */
export function stripNoise(source: string, keepStrings = false): string {
  let state = 'code';
  let text = '';
  for (let at = 0; at < source.length; at++) {
    const char = source[at]!;
    const pair = source.slice(at, at + 2);
    if (char === '\n') {
      if (state === 'line') state = 'code';
      text += char;
    } else if (state === 'code' && (pair === '//' || pair === '/*')) {
      state = pair === '//' ? 'line' : 'block';
      text += '  ';
      at++;
    } else if (state === 'block' && pair === '*/') {
      state = 'code';
      text += '  ';
      at++;
    } else if (state === 'line' || state === 'block') {
      text += ' ';
    } else if (state === 'code' ? `'"\``.includes(char) : char === state) {
      state = state === 'code' ? char : 'code';
      text += keepStrings ? char : ' ';
    } else {
      text += state === 'code' || keepStrings ? char : ' ';
    }
  }
  return text;
}

function print({ files, violations }: EmbedReport): void {
  console.log(`扫描 ${files} 个文件（apps/web 的页面：.html / .ts / .css）`);
  if (!violations.length) {
    console.log('✅ 页面没有用到宿主专有接口，也没有用到运行时全局对象');
    return;
  }
  console.log(`❌ ${violations.length} 处违规：`);
  for (const { file, line, rule, hint, text } of violations) {
    console.log(`  ${file}:${line}  [${rule}]  ${hint}\n      ${text}`);
  }
}

if (import.meta.main) {
  try {
    const { root, json } = readRootAndJson(codeRoot);
    const report = checkEmbed(root);
    if (json) console.log(JSON.stringify(report, null, 2));
    else print(report);
    process.exitCode = report.violations.length ? 1 : 0;
  } catch (error) {
    console.error(`扫描失败：${describeError(error)}`);
    process.exitCode = 2;
  }
}
