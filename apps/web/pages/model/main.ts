/*
 * Starts the model card and rereads it on request, reporting failures.
 */
import '../client/page.ts';
import { initModelCard, refreshModelCard, sayUnread } from '../cards/model-card.ts';
import { $ } from '../client/index.ts';

initModelCard();
$('reload').addEventListener('click', () => refreshModelCard().catch(sayUnread));
