import type { IncomingMessage } from 'node:http';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import { codeRoot } from '#common';
import { sendFile } from '#server';
import { buildPages } from '../../scripts/build-pages.ts';
import { serve, tempDir } from '../support.ts';

export interface Pump {
  id: string;
  name: string;
  station: string;
  state: 'on' | 'off' | 'alarm';
  level: number | null;
}

export interface Refusal {
  status: number;
  message: string;
  reason?: string;
}

export interface KitService {
  url: string;
  /** What the service holds; a test changes it while the page is open. */
  pumps: Pump[];
  signedIn: boolean;
  /** Answers that come instead of the usual ones, by path: a refusal, or none until the promise is kept. */
  instead: Map<string, Refusal | Promise<void>>;
  /** What it was asked, such as `POST /api/stop ["P-1"]`. */
  asked: string[];
}

/** The console that shows every block, and a service behind it. */
export async function startKitService(t: TestContext): Promise<KitService> {
  const out = tempDir(t);
  await buildPages([{ pages: path.join(codeRoot, 'tests/browser/kit'), out }]);
  const service: KitService = { url: '', pumps: pumps(5000), signedIn: false, instead: new Map(), asked: [] };
  service.url = await serve(t, async (req, res) => {
    const { pathname } = new URL(req.url!, 'http://x');
    if (!pathname.startsWith('/api/')) {
      if (!(await sendFile(req, res, path.join(out, pathname)))) res.writeHead(404).end();
      return;
    }
    const reply = (status: number, body: object) =>
      res.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
    const body = await bodyOf(req);
    service.asked.push([req.method, pathname, body].filter(Boolean).join(' '));
    await service.instead.get(pathname);
    const instead = service.instead.get(pathname);
    if (instead && 'status' in instead) return reply(instead.status, instead);
    if (pathname === '/api/login') {
      if (!body.includes('geheim')) return reply(401, { message: '账号或密码不对' });
      service.signedIn = true;
    }
    if (pathname === '/api/logout') service.signedIn = false;
    if (!service.signedIn) return reply(401, { message: '未登录' });
    return reply(200, { data: pathname === '/api/pumps' ? service.pumps : { name: '李工', role: '值班员' } });
  });
  return service;
}

/** As it came; of a file only its size. */
async function bodyOf(req: IncomingMessage): Promise<string> {
  const bytes = await buffer(req);
  return req.headers['content-type'] === 'application/json' || !bytes.length ? String(bytes) : `${bytes.length} bytes`;
}

function pumps(count: number): Pump[] {
  const stations = ['体育西路', '珠江新城', '广州塔', '客村', '大塘', '沥滘'];
  return Array.from({ length: count }, (_, index) => ({
    id: `S9901AB-DUV-${String(index + 1).padStart(4, '0')}`,
    name: index === 3 ? '客村站 B 出口扶梯底坑与电缆夹层共用集水井 2 号潜污泵（备用）' : `${(index % 4) + 1} 号潜污泵`,
    station: stations[index % stations.length]!,
    state: index < 3 ? 'alarm' : index % 25 === 0 ? 'off' : 'on',
    level: index % 7 === 6 ? null : (index * 37) % 240,
  }));
}
