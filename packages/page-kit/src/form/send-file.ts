import { type Reply, replyOf } from '../request.ts';

export interface SendFileOptions {
  /** PUT unless named. */
  method?: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  onProgress?: (bytes: number) => void;
}

/** Sends a file of any size as it is. Unlike `fetch`, it tells how far it has come. What goes wrong stands in the reply. */
export function sendFile(url: string, file: Blob, options: SendFileOptions = {}): Promise<Reply<unknown>> {
  const { method = 'PUT', headers = {}, signal, onProgress } = options;
  const call = new XMLHttpRequest();
  return new Promise((resolve) => {
    const fail = (error: 'aborted' | 'unreachable', message: string) =>
      resolve({ ok: false, status: 0, data: undefined, body: null, message, error });
    call.onload = () => resolve(replyOf(call.status, call.responseText));
    call.onerror = () => fail('unreachable', '网络中断');
    call.onabort = () => fail('aborted', '已取消');
    call.upload.onprogress = ({ loaded }) => onProgress?.(loaded);
    call.open(method, url);
    for (const [name, value] of Object.entries(headers)) call.setRequestHeader(name, value);
    call.send(file);
    signal?.addEventListener('abort', () => call.abort());
  });
}
