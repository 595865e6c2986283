/*
 * Opens a dialog with a tick for each gate, the reviewer's name and a comment, and sends the
 * verdict on one release. The result travels through `decision`, which the dialog's `send` fills
 * and the function returns after the dialog has closed.
 */
import { type ReviewGate, reviewRelease } from '#contracts/releases';
import { type Field, formDialog } from '#kit';
import { type Release, take } from './data.ts';
import { operator } from './operator.ts';
import { refusalOf, say } from './steps.ts';

/** Goes through the gates with the reviewer. Gives what was decided; null when nothing was. */
export async function review(
  { version, review: earlier }: Release,
  gates: readonly ReviewGate[],
): Promise<'approve' | 'reject' | null> {
  let decision: 'approve' | 'reject' | null = null;
  // Gate ids serve as field names and are read back by them, so none may be called `reviewer` or
  // `comment`.
  const fields: Field[] = [
    ...gates.map(({ id, title, desc }, index) => ({
      name: id,
      label: `第 ${index + 1} 关 · ${title}`,
      kind: 'tick' as const,
      hint: desc,
      wide: true,
    })),
    { name: 'reviewer', label: '评审人', value: operator.name, placeholder: '姓名', required: '评审人要署名' },
    {
      name: 'comment',
      label: '评审意见',
      kind: 'area',
      value: earlier.comment ?? '',
      placeholder: '驳回必填',
      wide: true,
    },
  ];
  await formDialog({
    title: `评审 ${version}`,
    subtitle: '五关全过才能发布。通过后版本号去掉 -rc.N ，字节与签名不变。',
    wide: true,
    fields,
    submit: [
      { id: 'approve', label: '通过并发布' },
      { id: 'reject', label: '驳回', danger: true },
    ],
    check: ({ comment }, button) => (button === 'reject' && !comment ? '驳回必须写原因' : ''),
    async send(values: Record<string, unknown>, button) {
      // Each gate is reported, an unticked one with `pass: false`.
      const passed = gates.map(({ id }) => [id, { pass: values[id] === true, note: '' }]);
      const chosen = button as 'approve' | 'reject';
      const reply = await take(reviewRelease, version, {
        decision: chosen,
        reviewer: String(values.reviewer),
        comment: String(values.comment),
        gates: Object.fromEntries(passed),
      });
      if (!reply.ok) return refusalOf(reply);
      // Set only after the service accepted. If a refused verdict counted, closing the dialog
      // afterwards would make the page change its tab and load again.
      decision = chosen;
      say(decision === 'approve' ? `${version} 已发布` : `${version} 已驳回`);
    },
  });
  return decision;
}
