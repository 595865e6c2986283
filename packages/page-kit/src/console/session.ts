import { html, nothing } from 'lit';
import { refusalText } from '../blocks/refusal.ts';
import type { Field, Values } from '../form/fields.ts';
import { form } from '../form/form.ts';
import { type Layer, layer } from '../layer.ts';
import { type Reply, request } from '../request.ts';
import { toast } from '../toast.ts';

export interface Person {
  name: string;
  /** In words, as it is shown. */
  role?: string;
  /** Said to whoever points at the name; the name itself when not given. */
  hint?: string;
}

export interface SignIn<Fields extends readonly Field[]> {
  title: string;
  text?: string;
  fields: Fields;
  /** Gives who is signed in now, or why nobody is. */
  send: (values: Values<Fields>) => Promise<Person | Reply<unknown> | string>;
  /** Another way in, below the form; it ends with `signedIn`. */
  more?: () => unknown;
  /** Stands beside the form and says what the console is for, where the window has room. */
  aside?: () => unknown;
}

export interface SessionOptions<Fields extends readonly Field[]> {
  /** Who is signed in already, by a cookie of earlier; null when nobody is, and a text when nobody can tell. */
  who: () => Promise<Person | null | string>;
  /** The log-in screen, or a function that leads to a page elsewhere where one logs in. */
  signIn: SignIn<Fields> | (() => void);
  /** A reply that is refused leaves the person signed in. */
  // biome-ignore lint/suspicious/noConfusingVoidType: a `signOut` that gives nothing has done its work
  signOut: () => Promise<Reply<unknown> | void>;
  /** Said when somebody has to log in again, and after logging out. */
  texts?: { expired?: string; signedOut?: string };
}

export interface Session {
  readonly person: Person | null;
  /** Why nobody can tell who is signed in. Who only gets no answer isn't asked to log in again. */
  readonly fault: string;
  /** As the kit's `request`; an answer that nobody is signed in any more brings up the log-in screen. */
  request: typeof request;
  start(): Promise<void>;
  signedIn(person: Person): void;
  signOut(): Promise<void>;
  /** Calls back whenever somebody has signed in or out; gives null for the latter. */
  onChange(listener: (person: Person | null) => void): void;
}

/**
 * Who works at a console. When the log-in expires, the screen for it covers what is open, dialogs included, and leaves
 * it as it is: afterwards everything goes on where it was.
 *
 *     export const session = consoleSession({
 *       who: async () => personIn(await request('/auth/me')),
 *       signIn: { title: '登录版本发布台', fields: [account, password], send: async (values) => personIn(await …) },
 *       signOut: () => request('/auth/logout', { method: 'POST' }),
 *     });
 */
export function consoleSession<const Fields extends readonly Field[]>(options: SessionOptions<Fields>): Session {
  const { signIn, texts = {} } = options;
  const listeners: ((person: Person | null) => void)[] = [];
  let person: Person | null = null;
  let fault = '';
  /** Counts the log-ins: an old question may be refused after somebody has signed in again. */
  let period = 0;
  const change = (now: Person | null) => {
    person = now;
    period++;
  };
  const screen =
    typeof signIn === 'function' ? { show: signIn, hide() {} } : signInScreen(signIn, (now) => session.signedIn(now));

  const session: Session = {
    get person() {
      return person;
    },
    get fault() {
      return fault;
    },
    async request(url, settings) {
      const asked = period;
      const reply = await request(url, settings);
      if (reply.status === 401 && person && asked === period) {
        change(null);
        screen.show(texts.expired ?? '登录已过期，请重新登录');
      }
      // biome-ignore lint/suspicious/noExplicitAny: the caller names the type, as with `request`
      return reply as Reply<any>;
    },
    async start() {
      const known = await options.who().catch(() => null);
      fault = typeof known === 'string' ? known : '';
      if (fault) return;
      if (known && typeof known === 'object') session.signedIn(known);
      else screen.show('');
    },
    signedIn(now) {
      change(now);
      screen.hide();
      for (const tell of listeners) tell(now);
    },
    async signOut() {
      const reply = await options.signOut();
      // whoever leaves a shared machine must not take a session for ended that goes on
      if (reply && !reply.ok && reply.status !== 401) return toast(refusalText(reply, '退出失败'), 'bad');
      change(null);
      for (const tell of listeners) tell(null);
      screen.show(texts.signedOut ?? '已退出');
    },
    onChange: (listener) => void listeners.push(listener),
  };
  return session;
}

/** Only signing in leads past it. What was typed stays for the next time, but for the password. */
function signInScreen<Fields extends readonly Field[]>(signIn: SignIn<Fields>, signedIn: (person: Person) => void) {
  const { title, text, fields, send, more, aside } = signIn;
  let shown: Layer | undefined;
  const inner = form<Fields>({
    fields,
    submit: '登录',
    busy: '登录中…',
    async send(values) {
      const answer = await send(values);
      if (typeof answer === 'string' || !('name' in answer)) return answer;
      signedIn(answer);
    },
  });
  return {
    show(why: string) {
      inner.say(why);
      if (shown?.open) return;
      shown = layer({
        label: title,
        class: aside ? 'sign-in wide' : 'sign-in',
        fixed: true,
        content: () => html`
          <h1>${title}</h1>
          ${text ? html`<p class="hint">${text}</p>` : nothing}
          ${inner.element}
          ${more?.() ?? nothing}
          ${aside ? html`<aside>${aside()}</aside>` : nothing}
        `,
      });
      const empty = [...inner.element.querySelectorAll('input')].find((box) => !box.value);
      empty?.focus();
    },
    hide() {
      for (const { name, kind } of fields)
        if (kind === 'password') inner.set({ [name]: '' } as Parameters<typeof inner.set>[0]);
      shown?.close();
    },
  };
}
