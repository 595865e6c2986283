// The workbench of the data asset service: who gets which data, and what the service has to offer.
import { consoleFrame, readAddress } from '#kit';
import { approvalQueues } from './approvals/queues.ts';
import { approvals } from './approvals/view.ts';
import { connectorSource } from './connectors/data.ts';
import { connectors } from './connectors/view.ts';
import { header } from './header.ts';
import { catalogEntries } from './ingest/entries.ts';
import { ingest } from './ingest/view.ts';

const CLICK_MS = 300;

/** The first view asks for it while the frame is still being made. */
const redraw = () => queueMicrotask(() => frame.redraw());
const top = header(redraw, refreshAll);
const queues = approvalQueues(redraw);
const source = connectorSource();
const catalog = catalogEntries();
const requests = approvals(queues, top, redraw);
const reloaded = [ingest(source, catalog), connectors(source, catalog, redraw)];

const frame = consoleFrame({
  title: '数据资产审批',
  documentTitle: '数据资产审批 · 工作台',
  views: () => [...reloaded, requests],
  environment: top.environment,
  bar: top.bar,
  rewrite: (hash) => hash || '#/approvals',
});
void top.loadIdentity();
void top.loadStatus();
void requests.look(); // their number is shown whichever view was opened first
// Whoever comes back finds what has come in. The click that brought them ends first: no button moves away under it.
addEventListener('focus', () => setTimeout(requests.look, CLICK_MS));

/** After another token was given: whatever was shown may not be for its owner. */
async function refreshAll(): Promise<void> {
  for (const view of reloaded) view.forget();
  await top.loadStatus();
  await requests.look();
  await reloaded.find(({ id }) => id === readAddress().path[0])?.reload();
}
