// The console of the client's releases: upload, review, publish, take back.
import { consoleFrame, otherConsoles } from '#kit';
import { ASKING, askEnvironment } from './environment.ts';
import { operator } from './operator.ts';
import { releases } from './releases.ts';
import { session } from './session.ts';

let environment = ASKING;

async function loadEnvironment(): Promise<void> {
  environment = (await askEnvironment('尚未发布')) ?? environment;
  frame.redraw();
}

const frame = consoleFrame({
  title: 'Tarnello 客户端版本发布台',
  subtitle: '内部 · 仅限研发',
  documentTitle: 'Tarnello 客户端版本发布台（内部）',
  session,
  signOutLabel: ({ role }) => (role ? '' : '退出'),
  views: (person) => (person ? [releases(() => frame.redraw(), loadEnvironment)] : []),
  environment: () => environment,
  /** The other consoles lie behind the same address only for whom the market lets in. */
  ways() {
    const others = session.person?.role ? otherConsoles('/release/console/', operator.seesEnvironments) : [];
    return [...others, { href: '/release/', label: '下载页' }];
  },
});
void loadEnvironment();
