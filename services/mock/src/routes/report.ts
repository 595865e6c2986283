/*
 * Serves the acceptance report at one public address, for the span given by the days query. The
 * format query picks the shape: json is answered as text in place, everything else is a Markdown
 * download.
 */
import { servicesConfig } from '#profile';
import { answer, type RouteContext, route } from '#server';
import { acceptanceMarkdown } from '../diagnostics/acceptance/markdown.ts';
import { acceptanceJson, acceptanceReport } from '../diagnostics/acceptance/report.ts';

export const routes = [route('GET', '/report/acceptance', { public: true }, deliverReport)];

async function deliverReport({ query }: RouteContext) {
  const report = await acceptanceReport(query.days);
  // Only the exact word json counts; a missing or unknown format falls through to Markdown.
  if (query.format === 'json') {
    return answer({ headers: { 'content-type': 'text/plain; charset=utf-8' }, body: acceptanceJson(report) });
  }
  const name = `davudov-acceptance-${report.generatedAt.slice(0, 10)}.md`;
  const headers = {
    'content-type': 'text/markdown; charset=utf-8',
    'content-disposition': `attachment; filename="${name}"`,
  };
  return answer({ headers, body: acceptanceMarkdown(report, Boolean(servicesConfig().data.base)) });
}
