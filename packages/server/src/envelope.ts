import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { Refusal } from '#common';

/** A refusal on its way out. */
export interface Refused {
  status: number;
  reason: string;
  message: string;
  detail?: unknown;
}

/** What another service has refused. Whoever asked gets that service's own status, whatever table this one has. */
export class RelayedRefusal extends Refusal {
  readonly status: number;

  constructor(status: number, reason: string, message?: string, detail?: unknown) {
    super(reason, message, detail);
    this.status = status;
  }
}

/** The form in which a service, or one of its route modules, answers. */
export interface Envelope {
  success(data: unknown): unknown;
  refusal(refused: Refused): unknown;
  /** On every reply of this form; a function decides by the request. */
  headers?: OutgoingHttpHeaders | ((req: IncomingMessage) => OutgoingHttpHeaders);
  /** Blanks by which the JSON is indented; none when not given. */
  indent?: number;
}

interface AnswerParts<Data> {
  status?: number;
  headers?: OutgoingHttpHeaders;
  /** Put into the service's envelope. */
  data?: Data;
  /** Sent as it is: bytes, text, or a record as JSON. */
  body?: unknown;
}

export class Answer<Data = unknown> {
  readonly parts: AnswerParts<Data>;

  constructor(parts: AnswerParts<Data>) {
    this.parts = parts;
  }
}

/** What a handler gives back when its reply is more than 200 with data. */
export function answer<Data = never>(parts: AnswerParts<Data>): Answer<Data> {
  return new Answer(parts);
}

/** Leads a browser elsewhere, this time alone: another visitor, or the same one later, may be led to another place. */
export function redirect(location: string, headers: OutgoingHttpHeaders = {}): Answer<never> {
  return answer({ status: 302, headers: { location, 'cache-control': 'no-store', ...headers }, body: '' });
}
