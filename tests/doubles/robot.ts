import { createHmac } from 'node:crypto';
import type { TestContext } from 'node:test';
import { asRecord, newId, textOf } from '#common';
import { startUpstream, type UpstreamRequest } from './upstream.ts';

/** Stands for the robot of a chat group that wants its messages signed. Like the real one, it answers 200 to everything. */
export interface Robot {
  /** As the platform issues it, with the access token in its query. */
  url: string;
  secret: string;
  /** The text of each message that it has shown, oldest first. */
  messages: string[];
}

const CLOCK_TOLERANCE_MS = 3_600_000;

export async function startRobot(t: TestContext): Promise<Robot> {
  const [token, secret] = [newId('', 32), newId('SEC', 32)];
  const messages: string[] = [];
  const refuse = (errcode: number, errmsg: string) => ({ body: { errcode, errmsg } });

  const receive = ({ query, body }: UpstreamRequest) => {
    if (query.access_token !== token) return refuse(300005, 'token is not exist');
    const { timestamp = '', sign } = query;
    const expected = createHmac('sha256', secret).update(`${timestamp}\n${secret}`).digest('base64');
    const isLate = !(Math.abs(Date.now() - Number(timestamp)) < CLOCK_TOLERANCE_MS);
    if (isLate || sign !== expected) return refuse(310000, 'sign not match');
    const { title, text } = asRecord(asRecord(body).markdown);
    if (body.msgtype !== 'markdown' || !textOf(title) || !textOf(text)) return refuse(400902, 'invalid message');
    messages.push(textOf(text));
    return refuse(0, 'ok');
  };

  const { url } = await startUpstream(t, { 'POST /robot/send': receive });
  return { url: `${url}/robot/send?access_token=${token}`, secret, messages };
}
