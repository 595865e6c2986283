/*
 * Feeds known texts to `inspect` and known bytes to `decodeStrict`, prints each result and answers
 * true only if all came out as expected.
 */
import { decodeStrict, inspect } from './inspect.ts';

const CASES: [name: string, text: string, passes: boolean][] = [
  ['正常中文放行', '## 1.2.0 版本说明\n\n- 新增设备实况页', true],
  ['行内代码示例放行', '修复导出文件出现 `锟斤拷` 的问题', true],
  ['经典二次编码拦下', '## 1.2.0 鐗堟湰璇存槑锛氫慨澶嶈嫢骞查棶棰', false],
  ['单字偶发不误判', '采样口在集水井的澶处', true],
  ['U+FFFD 拦下', '版本说明\uFFFD', false],
  ['代码里的 U+FFFD 放行', '替换字符写作 `\uFFFD`', true],
];

/**
 * The first byte announces a sequence of three, but 0x41 can't continue one, so strict decoding
 * must refuse it.
 */
const BROKEN = Uint8Array.of(0xe4, 0xb8, 0x41);

/** Whether the gate still tells damaged texts from sound ones. */
export function selfTest(): boolean {
  let passed = 0;
  const say = (isRight: boolean, text: string) => {
    if (isRight) passed++;
    console.log(`  ${isRight ? '✓' : '✗'} ${text}`);
  };
  const word = (passes: boolean) => (passes ? '放行' : '拦下');
  for (const [name, text, expected] of CASES) {
    const { ok } = inspect(text);
    say(ok === expected, `${name}（期望 ${word(expected)}，实际 ${word(ok)}）`);
  }
  say(decodeStrict(BROKEN) === null && decodeStrict(Buffer.from('中文')) === '中文', '严格 UTF-8 判定');
  // Six texts plus the one decoding check make 7.
  const all = CASES.length + 1;
  console.log(`\n自测 ${passed}/${all}`);
  return passed === all;
}
