import type { RouteContext, RouteSpec } from '#server';
import { acceptanceMarkdown } from '../diagnostics/acceptance/markdown.ts';
import { acceptanceReport } from '../diagnostics/acceptance/report.ts';
import { ACAO } from '../http.ts';

export const routes: RouteSpec[] = [
  { method: 'GET', path: '/report/acceptance', raw: true, public: true, handle: sendReport },
];

async function sendReport({ res, query }: RouteContext): Promise<void> {
  const report = await acceptanceReport(query.days);
  const asJson = query.format === 'json';
  const text = asJson ? JSON.stringify(report) : acceptanceMarkdown(report);
  const name = `davudov-acceptance-${report.generatedAt.slice(0, 10)}.md`;
  res.writeHead(200, {
    'content-type': asJson ? 'text/plain; charset=utf-8' : 'text/markdown; charset=utf-8',
    ...(asJson ? {} : { 'content-disposition': `attachment; filename="${name}"` }),
    'content-length': Buffer.byteLength(text),
    'access-control-allow-origin': ACAO,
  });
  res.end(text);
}
