/*
 * Lets an administrator issue a key and shows the reply, plaintext key included, in a box below
 * the form. Input passes through `check` first, then `send` builds the terms, makes the call,
 * stores the text in `output` and redraws. The form is made once and the returned function merely
 * draws it, so redraws keep the same form element.
 */
import { html } from 'lit';
import { issueKey, type KeyTerms, type NewKey } from '#contracts/data-service';
import { form, titled } from '#kit';
import { askData } from '../api.ts';
import { outputBox } from '../section.ts';

/**
 * Used both as the example in the label and as the field's starting value.
 */
const SAMPLE = '[{"system":"BAS","deviceType":"pump","dataDomains":["*"],"access":"read"}]';

/** Issues a key by hand. It is shown here and nowhere else, until the next one or until the page is left. */
export function issueForm(redraw: () => void, issued: () => Promise<void>): () => unknown {
  // Changes only after a successful call, so a failed attempt leaves the previous key on show for
  // whoever has not copied it yet.
  let output = '';
  const issue = form({
    fields: [
      { name: 'appId', label: '应用 ID', placeholder: 'pump-app' },
      { name: 'ttlDays', label: '有效期(天)', kind: 'number', min: 1, placeholder: '留空=长期' },
      { name: 'apiScopes', label: '接口范围', placeholder: '留空=不限；如 /data/v1/connectors/*' },
      { name: 'capabilityScopes', label: '能力范围', placeholder: '留空=不限；如 real.prop.APumpStatus,*' },
      {
        name: 'dataScopes',
        label: `数据范围 dataScopes（JSON 数组，例：${SAMPLE}）`,
        kind: 'area',
        rows: 2,
        value: SAMPLE,
        wide: true,
      },
    ],
    submit: '签发 KEY',
    back: () => html`<span class="hint">明文只显示这一次，关掉窗口就没了。</span>`,
    // Returns the first complaint, or an empty string when the input may be sent.
    check({ appId, dataScopes }) {
      if (!appId) return '填应用 ID';
      // A number that can't be read would count as none, and the key would never end.
      if (!issue.element.checkValidity()) return '有效期填 1 以上的天数，或留空';
      // Tested here because `send` parses the same text outside its `try`.
      return isJson(dataScopes) ? '' : 'dataScopes 不是合法 JSON';
    },
    failed: '签发失败',
    // Fields left empty are left out of the terms altogether instead of being sent as empty; as
    // the placeholders say, that stands for no limit.
    async send({ appId, ttlDays, apiScopes, capabilityScopes, dataScopes }) {
      const terms: KeyTerms = {
        appId,
        dataScopes: JSON.parse(dataScopes),
        ...(ttlDays !== null && { ttlDays }),
        ...(apiScopes && { apiScopes: namesIn(apiScopes) }),
        ...(capabilityScopes && { capabilityScopes: namesIn(capabilityScopes) }),
      };
      try {
        output = textOf(await askData(issueKey, {}, terms));
      } catch (fault) {
        // The message is returned to the form and not thrown.
        return (fault as Error).message;
      }
      redraw();
      issue.say('已签发。明文只显示这一次。', 'ok');
      // Not awaited: the key is already on show, and reloading the caller's list must not hold up
      // the form.
      void issued();
    },
  });
  return () =>
    titled({
      title: '手动签发 KEY',
      hint: '一个应用一把 KEY；KEY 里的数据范围就是它的权限',
      content: html`<div class="card">${issue.element}${outputBox(output)}</div>`,
    });
}

function textOf({ appId, key, keyId, scopeText }: NewKey): string {
  return `应用 ${appId} 的 KEY（只显示这一次）：\n\n${key}\n\nkeyId: ${keyId}\n范围: ${scopeText}`;
}

/**
 * `a, b,,` gives `a` and `b`: spaces around names and empty pieces are dropped.
 */
function namesIn(text: string): string[] {
  return text
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
