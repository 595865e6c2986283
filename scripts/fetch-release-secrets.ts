// Fetches what a release run needs to sign in with, from the protected environment file of the release server.
import { replaceFile, runChild } from '#common';
import { SECRET_NAMES, secretsFile } from './release/secrets.ts';

const { RELEASE_SECRETS_HOST: host, RELEASE_SECRETS_FILE: file, RELEASE_SECRETS_KEY: key } = process.env;

async function fetchLines(): Promise<string[]> {
  if (!host || !file) throw new Error('缺少设置 RELEASE_SECRETS_HOST（如 release@服务器）或 RELEASE_SECRETS_FILE');
  // With IdentitiesOnly ssh offers the named key and not whatever else an agent holds.
  const access = key ? ['-i', key, '-o', 'IdentitiesOnly=yes'] : [];
  // The remote shell parses this text, so a quote in the path is closed, escaped and reopened: a'b
  // becomes 'a'\''b'.
  const command = `cat '${file.replaceAll("'", `'\\''`)}'`;
  // BatchMode makes ssh fail where it would otherwise wait for a password.
  const reply = await runChild('ssh', [...access, '-o', 'BatchMode=yes', '--', host, command], { timeoutMs: 60_000 });
  if (!reply.ok) throw new Error(`读不到 ${host} 上的 ${file}：${reply.error || reply.stderr.trim()}`);
  return reply.stdout.split('\n').filter((line) => SECRET_NAMES.some((name) => line.trim().startsWith(`${name}=`)));
}

try {
  // The lines are awaited before replaceFile is called, so a failed fetch leaves the former file
  // as it was.
  replaceFile(secretsFile(), `${(await fetchLines()).join('\n')}\n`, { private: true });
} catch (error) {
  console.error(`[release] ${(error as Error).message}`);
  process.exitCode = 1;
}
