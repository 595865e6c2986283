// The release manager's hand at the release service: sign, register, submit and review a build of the client.
import fs from 'node:fs';
import path from 'node:path';
import { fetchJson, withoutSlash } from '#common';
import { type Call, requestOf } from '#contracts/call';
import * as calls from '#contracts/releases';
import { loadPrivateKey, sha256File, signDigest } from '../services/release/src/sign.ts';

/**
 * Thrown as the error's message for an unknown command, and added to the complaint about an
 * unreadable option.
 */
const USAGE = `release-cli <命令> --参数 值 …      令牌取自环境变量 RELEASE_TOKEN
  sign      --file <安装包> --key <私钥>
  register  --api <地址> --file <安装包> --version <X.Y.Z-dev.N> --commit <提交> --notes <说明>
            --changelog "feat: …|fix: …" --key <私钥> --actor <操作人>
  submit    --api <地址> --version <X.Y.Z-dev.N> --actor <操作人>
  review    --api <地址> --version <X.Y.Z-rc.N> --decision approve|reject --reviewer <评审人>
            --gates install,security,function,ux,docs [--comment <意见>]`;

type Options = Record<string, string>;

const LIMIT_MS = 30_000;

/** What a command says when it went well. */
const COMMANDS: Record<string, (options: Options) => Promise<string>> = {
  // Works without the service: it prints the signature alone and sends nothing.
  sign: async ({ file, key }) => (await signed(required(file, 'file'), required(key, 'key'))).signature,

  async register({ api, file, version, commit, notes, changelog = '', key, actor }) {
    // Both options are checked and the file is hashed before anything is sent, so `file!` below is
    // sure to be set.
    const { sha256, signature } = await signed(required(file, 'file'), required(key, 'key'));
    await post(api, version, calls.registerBuild, {
      platform: 'win-x64',
      file: path.basename(file!),
      size: fs.statSync(file!).size,
      sha256,
      signature,
      notes,
      changelog: changelog
        .split('|')
        .map(changeIn)
        .filter(({ text }) => text),
      build: { commit, builtAt: new Date().toISOString(), builtBy: actor, builder: 'packaging/build-win' },
      actor,
    });
    return `已登记 ${version}`;
  },

  /** Says the candidate's version and nothing else, for whoever goes on with it. */
  async submit({ api, version, actor }) {
    return (await post(api, version, calls.submitRelease, { actor })).release.version;
  },

  async review({ api, version, decision, reviewer, gates = '', comment }) {
    // Each gate named counts as passed: `install, ux` becomes `{ install: { pass: true }, ux: {
    // pass: true } }`. A gate left out of the list isn't reported as failed; it is just absent.
    const passed = gates.split(',').map((id) => [id.trim(), { pass: true }]);
    const body = { decision, reviewer, comment, gates: Object.fromEntries(passed) } as calls.Review;
    const { release } = await post(api, version, calls.reviewRelease, body);
    return `${release.version} ${release.status}`;
  },
};

/**
 * An empty value counts as missing too.
 */
function required(value: string | undefined, name: string): string {
  if (!value) throw new Error(`缺少 --${name}`);
  return value;
}

async function signed(file: string, key: string): Promise<{ sha256: string; signature: string }> {
  const sha256 = await sha256File(file);
  // The signature covers the hash, not the file's bytes, and the same hash is handed back so that
  // both can be registered together.
  return { sha256, signature: signDigest(loadPrivateKey(key), sha256) };
}

function changeIn(entry: string): calls.ReleaseChange {
  // `feat: new door` gives type `feat` and text `new door`; the full-width colon works as well. An
  // entry without such a beginning keeps its whole text under an empty type. An empty text is
  // dropped by `register`, which also covers a changelog left out.
  const [, type = '', text = entry] = /^\s*([A-Za-z]+)\s*[:：](.*)$/s.exec(entry) ?? [];
  return { type, text: text.trim() };
}

async function post<Sent, Given>(
  api: string | undefined,
  named: string | undefined,
  step: Call<Sent, Given>,
  sent: Sent,
): Promise<Given> {
  const base = withoutSlash(required(api, 'api'));
  const version = required(named, 'version');
  const { address, ...how } = requestOf(step, { version }, sent);
  // The token comes from the environment, not from an option; without one the header is empty.
  const headers = { 'x-release-token': process.env.RELEASE_TOKEN ?? '' };
  const reply = await fetchJson(base + address, { ...how, headers, timeoutMs: LIMIT_MS });
  if (reply.ok) return reply.json;
  const details = (reply.json?.details ?? []).map(({ message }: { message: string }) => message);
  // `||` and not `??`, because joining no details gives an empty string, which has to fall through
  // to the next source. The bare status is the last resort.
  const why = details.join('；') || reply.json?.message || reply.detail || `HTTP ${reply.status}`;
  throw new Error(`${path.basename(address)} ${version}：${why}`);
}

/** `--name value` pairs. A value may begin with a hyphen, as a list in the notes does. */
function readOptions(args: string[]): Options {
  const options: Options = {};
  for (let i = 0; i < args.length; i += 2) {
    const [, name] = /^--([a-z]+)$/.exec(args[i]!) ?? [];
    // An option at the end without a value fails here. An empty value gets through and is refused
    // by `required` where the command needs it.
    if (!name || args[i + 1] === undefined) throw new Error(`看不懂的参数 ${args[i]}\n${USAGE}`);
    options[name] = args[i + 1]!;
  }
  return options;
}

try {
  const [name = '', ...args] = process.argv.slice(2);
  // `hasOwn` keeps inherited names such as `toString` from passing as commands. No command at all
  // becomes the empty name and ends here too.
  if (!Object.hasOwn(COMMANDS, name)) throw new Error(USAGE);
  console.log(await COMMANDS[name]!(readOptions(args)));
} catch (error) {
  console.error((error as Error).message);
  // Setting the code instead of calling `exit` lets pending output be written before the process
  // ends.
  process.exitCode = 1;
}
