import { call } from './call.ts';
import type { Brand } from './settings.ts';

export interface SelfCheckItem {
  id: 'service' | 'runtime' | 'workspace' | 'capability' | 'model' | 'ocr' | 'disk';
  name: string;
  ok: boolean;
  /** `error` blocks a delivery, `warn` is a hint. */
  level: 'ok' | 'error' | 'warn';
  detail: string;
  /** What the user can do; empty for a check that passed. */
  hint: string;
}

export interface SelfCheckReport {
  /** ISO 8601. */
  at: string;
  summary: { total: number; ok: number; failed: number; warned: number };
  verdict: '全部通过' | '可交付（有提示项）' | '存在阻断项';
  items: SelfCheckItem[];
}

/** One release in the release notes. */
export interface ChangelogEntry {
  version: string;
  /** `YYYY-MM-DD`, or empty. */
  date: string;
  title: string;
  /** Markdown. */
  body: string;
}

/** One entry of the development history. */
export type HistoryEntry = Omit<ChangelogEntry, 'version'>;

/** A change of this installation's version, noted when the new one was first seen. */
export interface UpgradeRecord {
  at: string;
  from: string | null;
  to: string;
  builtAt: string | null;
}

export interface AboutInfo {
  name: string;
  brand: Brand;
  version: string;
  builtAt: string | null;
  hostRuntime: string | null;
  runtime: string;
  tools: string[];
  repository: string;
  homepage: string;
  changelog: ChangelogEntry[];
  history: HistoryEntry[];
  upgrades: UpgradeRecord[];
  firstSeenAt: string | null;
  lastUpgradeAt: string | null;
}

/** One chat turn in the usage log. */
export interface UsageRecord {
  /** Milliseconds since 1970. */
  at: number;
  sessionId: string;
  model: string;
  ms: number;
  ok: boolean;
  appId: string;
}

/** Yuan per million tokens by model; `default` serves every model without an entry of its own. */
export type PriceTable = Record<string, { input: number; output: number }>;

export interface UsageSummary {
  /** `since` is in milliseconds since 1970. */
  window: { days: number; since: number };
  /** `cost` is an estimate in yuan, here and below. */
  totals: { requests: number; tokens: number; input: number; output: number; cost: number };
  /** Every calendar day of the window, oldest first. */
  byDay: { date: string; requests: number; tokens: number; cost: number }[];
  byModel: { model: string; requests: number; tokens: number; input: number; output: number; cost: number }[];
  price: PriceTable;
}

export interface AcceptanceReport {
  generatedAt: string;
  window: { days: number; since: string };
  version: string;
  workspace: string;
  mode: 'local' | 'key';
  users: { username: string; role: string }[];
  capability: {
    total: number;
    success: number;
    /** Per cent with one decimal, or "—" without any call. */
    rate: string;
    /** In order of first appearance, which an object would not keep for names like "1001"; in JSON they are objects. */
    byOutcome: Map<string, number>;
    byCapability: Map<string, number>;
    byActor: Map<string, number>;
  };
  usage: { requests: number; failures: number };
  apps: AcceptanceApp[];
}

export interface AcceptanceApp {
  name: string;
  type: string;
  title: string;
  capabilities: string[];
  devices: string[];
  /** Milliseconds since 1970. */
  updatedAt: number;
}

/** A rated answer. */
export interface RatingRecord {
  id: string;
  kind: 'like' | 'dislike';
  reason: string | null;
  note: string | null;
  text: string | null;
  sessionId: string | null;
  messageId: string | null;
  at: string;
}

/** The feedback form of older pages. */
export interface FeedbackText {
  at: string;
  sessionId: string | null;
  appId: string | null;
  rating: number | null;
  text: string;
}

export type FeedbackRecord = RatingRecord | FeedbackText;

export interface FeedbackReply {
  ok: true;
  /** Only ratings have one. */
  id: string | null;
  record: FeedbackRecord;
}

/** What the user thinks of an answer. */
export type Rating = Omit<RatingRecord, 'id'>;

export type Feedback = Rating | Omit<FeedbackText, 'at'>;

export const sendFeedback = call<Feedback, FeedbackReply>('POST', '/feedback');

/** This client's version and how it came to it. */
export const aboutInfo = call<null, AboutInfo>('GET', '/about');

/** Whether this installation works. Nothing is changed. */
export const selfCheck = call<null, SelfCheckReport>('GET', '/selfcheck');

/** What the agent was used for in the last days, counted from the files of its sessions. */
export const usageSummary = call<{ days: number }, UsageSummary>('GET', '/usage/summary');
