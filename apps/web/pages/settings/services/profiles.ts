/*
 * Lets the user switch, create and delete profiles with the buttons beside the list. Each action
 * sends one change and then has the card read everything again, so the list and the inputs follow
 * what is stored. The card hands itself over as a set of functions, since it imports this module
 * and not the other way round. Messages go to `svcProfMsg`, so that the card's reload, which
 * writes to `svcMsg`, does not wipe them out.
 */
import { actionDialog, confirm, whileBusy } from '#kit';
import { refreshModelCard } from '../../cards/model-card.ts';
import { $, failed, say } from '../../client/index.ts';
import { changeProfiles, type ProfileForm } from '../../data/client/services.ts';

const NAME_MAX = 31;

interface ServicesCard {
  reload(): Promise<void>;
  forgetSecrets(): void;
  filledIn(): ProfileForm;
  /** Of all profiles there are. */
  names(): string[];
}

/** The buttons beside the list of profiles. */
export function bindProfiles(card: ServicesCard): void {
  // Read at each click, because a reload replaces the options.
  const chosen = () => $<HTMLSelectElement>('svcProfile').value;
  $('svcSwitch').addEventListener(
    'click',
    whileBusy(() => switchTo(chosen(), card)),
  );
  $('svcNew').addEventListener('click', () => askName(card));
  $('svcDel').addEventListener(
    'click',
    whileBusy(() => remove(chosen(), card)),
  );
}

async function switchTo(name: string, card: ServicesCard): Promise<void> {
  if (!name) return;
  say('svcProfMsg', '切换中…');
  const reply = await changeProfiles({ action: 'switch', name });
  if (!reply.ok) return say('svcProfMsg', failed('切换', reply), 'bad');
  say('svcProfMsg', `已切换到 ${name}`, 'ok');
  // The reload fills the other inputs but does not touch the secrets, so they have to be emptied
  // here.
  card.forgetSecrets();
  // The two reloads run side by side, and `allSettled` keeps a failure of one from rejecting the
  // whole switch.
  await Promise.allSettled([card.reload(), refreshModelCard()]);
}

function askName(card: ServicesCard): void {
  const { environmentId } = card.filledIn();
  // The name suggested is the environment in the form, with each character that is not a letter,
  // digit or hyphen made a hyphen: `My Env_1` becomes `My-Env-1`. An empty environment gives
  // `demo-prod`.
  actionDialog({
    title: '另存为新档案',
    text: '新档案名（同时作为工程标识，字母/数字/短横线）',
    field: {
      value: (environmentId || 'demo-prod').replace(/[^a-z0-9-]/gi, '-'),
      placeholder: '例如 demo-prod',
      maxLength: NAME_MAX,
    },
    action: '创建',
    busy: '创建中…',
    run: (name) => {
      // Under a known name, the stored profile would be replaced and its key lost.
      if (card.names().includes(name.trim())) return `已有档案 ${name.trim()}，换一个名字`;
      // A name of blanks only sends no request.
      return name.trim() ? create(name.trim(), card) : '';
    },
  });
}

/** Gives what went wrong. */
async function create(name: string, card: ServicesCard): Promise<string> {
  say('svcProfMsg', '创建中…');
  // `environmentId` stands after the spread so that the new name wins over the one in the form.
  // The addresses are taken over from the form, the secrets are not, hence the request below to
  // fill in the key.
  const reply = await changeProfiles({ ...card.filledIn(), action: 'create', name, environmentId: name });
  if (!reply.ok) {
    say('svcProfMsg', failed('创建', reply), 'bad');
    return failed('创建', reply);
  }
  say('svcProfMsg', `已创建并切换到 ${name}（再填 KEY 保存）`, 'ok');
  await card.reload();
  return '';
}

async function remove(name: string, card: ServicesCard): Promise<void> {
  if (!name) return;
  const sure = await confirm({ title: '删除档案', text: `删除档案 ${name}？`, action: '删除', danger: true });
  if (!sure) return;
  const reply = await changeProfiles({ action: 'delete', name });
  if (reply.ok) say('svcProfMsg', `已删除 ${name}`, 'ok');
  else say('svcProfMsg', failed('删除', reply), 'bad');
  // Also after a failure, so that the list shows what is really stored.
  await card.reload();
}
