import fs from 'node:fs';
import path from 'node:path';
import { cutUnits, installPath, Refusal, replaceFile, resolveInside, runChild } from '#common';
import type { OcrResult } from '#contracts/uploads';
import { readWorkspaceDir } from '#profile';

const TIME_LIMIT_MS = 30_000;
const MAX_OUTPUT = 4 * 1024 * 1024;
const STDERR_MAX = 400;

/** Reads the text in an image with the operating system's own engine, without any network. */
export const recognitionScript = () => installPath('packages', 'runtime', 'ocr.ps1');

/** The text of an image in the workspace, named by its absolute or its relative path. */
export async function recogniseImage(
  named: { path: string; relPath: string },
  options: { force: boolean },
): Promise<OcrResult> {
  const image = findImage(named);
  if (image === null) throw new Refusal('outside_workspace');
  if (!image || !(await isFile(image))) throw new Refusal('file_not_found');
  const kept = `${image}.ocr.txt`;
  if (!options.force && fs.existsSync(kept)) {
    const text = fs.readFileSync(kept, 'utf8').trim();
    return { ok: text !== '', text, chars: text.length, cached: true };
  }
  const { whole, ...found } = await runOcr(image);
  if (whole && found.text) keep(kept, found.text);
  const { lang, text, error, stderr } = found;
  return { ok: text !== '', lang, text, chars: text.length, cached: false, error, stderr };
}

/** Empty when no image is named, null when it lies outside the workspace. */
function findImage({ path: absolute, relPath }: { path: string; relPath: string }): string | null {
  if (absolute) return path.isAbsolute(absolute) ? resolveInside(readWorkspaceDir(), absolute) : null;
  return relPath && resolveInside(readWorkspaceDir(), relPath.replace(/^[\\/]+/, ''));
}

async function isFile(file: string): Promise<boolean> {
  const stat = await fs.promises.stat(file).catch(() => null);
  return stat?.isFile() ?? false;
}

interface Run {
  lang: string | null;
  text: string;
  error: string | null;
  stderr: string | null;
  /** The script came to its own end; the text of one that was stopped may lack its last lines. */
  whole: boolean;
}

async function runOcr(image: string): Promise<Run> {
  const script = recognitionScript();
  const nothing = { lang: null, text: '', stderr: null, whole: false };
  if (!fs.existsSync(script)) return { ...nothing, error: 'ocr_script_missing' };
  const args = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', script, image];
  const run = await runChild('powershell', args, { timeoutMs: TIME_LIMIT_MS, maxOutput: MAX_OUTPUT, stopAtMax: true });
  const stderr = cutUnits(run.stderr, STDERR_MAX) || null;
  if (!run.ok && !run.stdout) {
    const reason = run.timedOut ? 'timeout' : run.stopped ? 'too much output' : `exit code ${run.code}`;
    return { ...nothing, error: run.error || reason, stderr };
  }
  const lines = run.stdout.split(/\r?\n/);
  const tag = lines.find((line) => line.startsWith('LANG='))?.slice('LANG='.length);
  const text = lines.filter((line) => !line.startsWith('LANG='));
  return {
    lang: tag?.trim() || null,
    text: text.join('\n').trim(),
    error: null,
    stderr,
    whole: !run.stopped && run.code !== null,
  };
}

function keep(file: string, text: string): void {
  try {
    replaceFile(file, text);
  } catch {
    // the image is read again next time
  }
}
