import { installRoot, Refusal, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type { AttachmentMeta, StartEvent, TurnRequest } from '#contracts/chat';
import { type FileAccess, loadPlugins, type ModeId, pluginStatus, resolveEnabled, resolveMode } from '#runtime';
import { type ContinueContext, normalizeContinue, userTextForContinue } from '../../chat-continue.ts';
import { extractAttachments, normalizeAttachments, storeUserText, titleForUserMessage } from '../../chat-display.ts';
import { labelOf, marksOf, markUserText, type SourceMarks } from '../../chat-marks.ts';
import { normalizePlanContext, normalizePlanFlag, PLAN_CONTEXT_MAX } from '../../chat-plan.ts';
import * as variables from '../../variables.ts';
import { accepted } from './field-fault.ts';

export const QUOTE_MAX = 2000;
const SKILLS_MAX = 20;

/** A chat turn whose request has been checked. */
export interface Turn {
  /** For the model. */
  message: string;
  /** As it is stored: the user's words, or a label, with the marks of who sent it. */
  userText: string;
  title: string;
  attachments: AttachmentMeta[];
  marks: SourceMarks;
  /** Empty for a new session. */
  sessionId: string;
  appId: string;
  mode: ModeId;
  plan: boolean;
  planContext: string;
  continued: ContinueContext;
  quote: string;
  quoteRole: 'user' | 'assistant' | '';
  /** The tool plugins that the request names; null when it names none. */
  sessionPlugins: string[] | null;
  /** The tool plugins that the turn has. */
  effectivePlugins: string[];
  disabledPlugins: StartEvent['disabledPlugins'];
  /** Undefined leaves the skills to the reply mode. */
  skills: string[] | undefined;
  permission: string;
  fileAccess: FileAccess;
}

/** What only the gateway knows about a request. */
export interface Requester {
  /** The app that the request header names. */
  appId: string;
  /** Empty when nobody is signed in. */
  accountId: string;
  knownSkills(): string[];
}

/** Checks a turn request. The first fault refuses it, in an order that pages rely on. */
export function readTurn(body: Unchecked<TurnRequest>, requester: Requester): Turn {
  const message = textOf(body.message);
  if (!message) throw new Refusal('message_required');
  const mode = resolveMode(body.mode);
  if (!mode) throw new Refusal('bad_mode', `未知模式：${body.mode}`);
  const plugins = choosePlugins(body.plugins, requester.accountId);
  const { plan } = accepted(normalizePlanFlag(body.plan));
  const planContext = accepted(normalizePlanContext(body.planContext));
  if (planContext.truncated) {
    console.warn(`[davudov] planContext 超过 ${PLAN_CONTEXT_MAX} 字，已截断后使用（只给模型）`);
  }
  const continued = accepted(normalizeContinue(body));
  reportContext(continued);
  const quote = readQuote(body.quote);
  const skills = chooseSkills(body.skills, requester);

  return {
    message,
    ...wordsOf(body, message, continued),
    sessionId: textOf(body.sessionId),
    appId: requester.appId || textOf(body.appId) || 'demo-app',
    mode,
    plan,
    planContext: planContext.text,
    continued,
    quote,
    quoteRole: body.quoteRole === 'user' || body.quoteRole === 'assistant' ? body.quoteRole : '',
    ...plugins,
    skills,
    permission: textOf(body.permission) || 'standard',
    fileAccess: body.fileAccess === 'full' && variables.allowsFullFileAccess() ? 'full' : 'workspace',
  };
}

/** What the database and the replay get to see of the request. */
function wordsOf(
  body: Unchecked<TurnRequest>,
  message: string,
  continued: ContinueContext,
): Pick<Turn, 'userText' | 'title' | 'attachments' | 'marks'> {
  const marks = marksOf(body);
  // A task or a goal's round that says nothing of itself is known by its label, not by what the model is told.
  const userText = userTextForContinue(continued.mode) || textOf(body.userText) || labelOf(marks);
  const sent = normalizeAttachments(body.attachments);
  const attachments = sent.length ? sent : extractAttachments(message);
  // A page that names the words and the files apart may have no words: then the prompt speaks of the files alone.
  const words = { userText, message: sent.length && typeof body.userText === 'string' ? '' : message };
  return {
    userText: markUserText(storeUserText(words), marks),
    title: titleForUserMessage({ ...words, attachments }),
    attachments,
    marks,
  };
}

function choosePlugins(
  value: unknown,
  accountId: string,
): Pick<Turn, 'sessionPlugins' | 'effectivePlugins' | 'disabledPlugins'> {
  const root = installRoot();
  const { plugins: installed } = loadPlugins({ root });
  const plugins = value === undefined ? [...resolveEnabled({ root, plugins: installed, accountId })] : value;
  if (!Array.isArray(plugins) || plugins.some((id) => typeof id !== 'string')) {
    throw new Refusal('bad_plugins', 'plugins 必须是插件 id 字符串数组');
  }
  const unknown = value === undefined ? [] : plugins.filter((id) => !installed.some((plugin) => plugin.id === id));
  if (unknown.length) throw new Refusal('bad_plugins', `未知插件：${unknown.join(',')}`);
  const { disabled } = pluginStatus({ root, enabled: plugins });
  return { sessionPlugins: value === undefined ? null : plugins, effectivePlugins: plugins, disabledPlugins: disabled };
}

function readQuote(value: unknown): string {
  const quote = value ?? '';
  if (typeof quote !== 'string') throw new Refusal('bad_quote', 'quote 必须是字符串');
  const text = quote.trim();
  if ([...text].length > QUOTE_MAX) throw new Refusal('quote_too_long', `quote 不能超过 ${QUOTE_MAX} 字`);
  return text;
}

function chooseSkills(value: unknown, { knownSkills }: Requester): string[] | undefined {
  if (value === undefined) return undefined;
  if (!Array.isArray(value)) throw new Refusal('bad_skills', 'skills 必须是技能 id 字符串数组');
  const ids = value.map((id) => textOf(id || ''));
  const known = knownSkills();
  const unknown = ids.find((id) => !known.includes(id));
  if (unknown !== undefined) throw new Refusal('bad_skills', `未知技能：${unknown || '（空）'}`);
  return [...new Set(ids)].slice(0, SKILLS_MAX);
}

function reportContext({ mode, truncated, dropped, ignored }: ContinueContext): void {
  if (truncated) console.warn('[davudov] 续跑上下文超过上限，已截断后使用（只给模型）');
  if (mode && dropped) console.warn(`[davudov] 续跑上下文里有 ${dropped} 条路径不安全或超限，已忽略（只给模型）`);
  if (ignored) {
    console.warn('[davudov] 收到 continueFrom/continuePaths 但既没有 continueTurn 也没有 resume，按普通提问处理');
  }
}
