/*
 * Publishes an app in one call, with credentials from the request or the gateway's settings. The
 * app is packed first, then comes a sign-in if one is needed, then the upload and, unless
 * declined, the submission. Each market call runs through the function that `askerOf` returns,
 * which throws when no answer comes; what an error status means is left to the caller.
 */
import fs from 'node:fs';
import { loadPrivateKey, signBytes } from '#artifact';
import { describeError, type FetchResult, Refusal, type TransferOptions, textOf, withoutSlash } from '#common';
import { askService, type ServiceReply } from '#contracts/ask-service';
import type { Call, PathValues } from '#contracts/call';
import { submitVersion, uploadVersion } from '#contracts/market-apps';
import { developerSignIn } from '#contracts/market-people';
import { servicesConfig } from '#profile';
import { marketSilent } from '../../market/base.ts';
import { MarketRefusal } from '../../market/refusal.ts';
import * as variables from '../../variables.ts';
import { type PackedApp, packWorkspaceApp } from './packing.ts';

/** What a script brings along to publish with credentials of its own. */
export interface DirectRequest {
  appId?: unknown;
  version?: unknown;
  marketToken?: unknown;
  cookie?: unknown;
  devEmail?: unknown;
  devPassword?: unknown;
  signature?: unknown;
  submit?: unknown;
}

/** Packs an app, uploads it and asks for its review. The package stays in the workspace whatever the market says. */
export async function publishDirectly(name: string, request: DirectRequest) {
  // Packing first means that the package already lies in `dist` if the sign-in or the upload
  // fails.
  const packed = await packWorkspaceApp(name, { appId: textOf(request.appId), version: textOf(request.version) });
  const { appId, version, file, sha256, bytes } = packed;
  const market = withoutSlash(variables.marketBase() || servicesConfig().center.base);
  const ask = askerOf(market, packed);
  const token = textOf(request.marketToken) || variables.marketToken();
  // A cookie in the request spares the sign-in. Token and cookie don't exclude each other: both
  // are sent when both are there.
  const cookie = textOf(request.cookie) || (await signIn(ask, request));
  const identity = { ...(token && { 'x-market-token': token }), ...(cookie && { cookie }) };
  // A signature in the request is sent as it is; without one the configured key signs these same
  // bytes. If there is neither, the header is left out.
  const signature = textOf(request.signature) || signatureOf(bytes);
  const uploaded = await ask(uploadVersion, { appId, version }, bytes, {
    headers: {
      'content-type': 'application/octet-stream',
      ...identity,
      ...(signature && { 'x-market-signature': signature }),
    },
    silenceMs: 30_000,
  });
  // The submission names a version that the market must already hold, so a failed upload ends
  // here.
  if (!uploaded.ok) throw refusal(uploaded, 'market_upload_failed', '上传失败', { data: { file, sha256 } });
  // Only a literal `false` skips this step; a missing `submit` does not. An error status isn't
  // thrown, since the upload already stands: a 409 comes back as the market's JSON, or as `{
  // status: 409 }` when it sent none.
  const submission =
    request.submit === false
      ? null
      : await ask(submitVersion, {}, { appId, version }, { headers: identity, silenceMs: 15_000 });
  return {
    appId,
    version,
    file,
    sha256,
    market,
    upload: uploaded.json,
    submission: submission && (submission.json ?? { status: submission.status }),
  };
}

type Ask = <Sent, Given>(
  call: Call<Sent, Given>,
  values: PathValues,
  sent: Sent | Uint8Array,
  manner: Omit<TransferOptions, 'method' | 'body'>,
) => Promise<ServiceReply<Given>>;

/**
 * Binds the market and the package once, so that a call without an answer still tells the caller
 * which file was built.
 */
function askerOf(market: string, { file, sha256 }: PackedApp): Ask {
  return async (call, values, sent, manner) => {
    const reply = await askService(market, call, values, sent, manner);
    if (!reply.error) return reply;
    throw new MarketRefusal(502, 'market_unreachable', marketSilent(market, reply), { data: { file, sha256 } });
  };
}

/** Empty when the script brought no password. */
async function signIn(ask: Ask, { devEmail, devPassword }: DirectRequest): Promise<string> {
  if (!textOf(devEmail) || !devPassword) return '';
  const password = devPassword as string; // the market checks it
  const reply = await ask(developerSignIn, {}, { email: textOf(devEmail), password }, { silenceMs: 10_000 });
  if (!reply.ok) throw refusal(reply, 'dev_login_failed', '开发者登录失败');
  // Only the name and value of the first cookie go back to the market: `qz_dev=s; Path=/` becomes
  // `qz_dev=s`.
  return reply.headers.getSetCookie()[0]?.split(';')[0] ?? '';
}

/** Only the operator names the key that signs. */
function signatureOf(bytes: Buffer): string {
  const file = variables.appSignKey();
  // No key, or no file at its place, means no signature. A file that is there but can't be used
  // stops the publishing before the upload.
  if (!file || !fs.existsSync(file)) return '';
  try {
    return signBytes(loadPrivateKey(file), bytes);
  } catch (error) {
    throw new Refusal('sign_key_unusable', `签名私钥不可用（APP_SIGN_KEY）：${describeError(error)}`);
  }
}

function refusal(
  { status, json }: Pick<FetchResult, 'status' | 'json'>,
  reason: string,
  words: string,
  detail?: Record<string, unknown>,
) {
  // The market's own message and reason go before the ones given here.
  const message = textOf(json?.message) || `${words} HTTP ${status}`;
  // A status below 400 would make the refusal look like a success, so 302 becomes 502, while 413
  // stays 413.
  return new MarketRefusal(status < 400 ? 502 : status, textOf(json?.reason) || reason, message, detail);
}
