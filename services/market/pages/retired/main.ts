// Every address of the app centre that once was: says where its parts are now, and leads there.
import { noticeFor } from './notice.ts';

const SECONDS = 3;
const $ = (id: string) => document.getElementById(id)!;
const { heading, lead, hint, action, leads, stays, address } = noticeFor(new URL(location.href));

if (heading) $('heading').textContent = heading;
if (lead) $('lead').textContent = lead;
$('hint').textContent = hint;
$('action').textContent = action.text;
($('action') as HTMLAnchorElement).href = action.href;
$('address').textContent = `当前入口：${address}`;
$('stay').hidden = !leads || stays;
if (!leads) $('countdown').textContent = '本页不会自动跳转。';
else if (stays) $('countdown').textContent = '已选择停留，不会自动跳转。';
else countDown(SECONDS);

function countDown(left: number): void {
  $('countdown').textContent = left ? `${left} 秒后自动跳转…` : '正在跳转…';
  if (left) setTimeout(countDown, 1000, left - 1);
  else location.replace(action.href);
}
