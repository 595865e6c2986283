// A console with one view for each kind of block. It is built and served by its test alone.
import { consoleFrame, otherConsoles } from '#kit';
import { overview } from './overview.ts';
import { pumps } from './pumps.ts';
import { releases } from './releases.ts';
import { session } from './session.ts';

const frame = consoleFrame({
  title: '泵房值守台',
  subtitle: '三号线 · 运行与检修',
  session,
  navigation: new URLSearchParams(location.search).has('column') ? 'column' : 'row',
  views: () => [overview(), pumps(() => frame.redraw()), releases()],
  environment: () => '环境 dev-gz',
  ways: () => otherConsoles('/env/console/', true),
});
