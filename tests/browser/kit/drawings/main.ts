/*
 * Runs a small console with one view, a table of drawings and a button that uploads another. The
 * session supplies identity and the table's requests; a finished upload makes the table load
 * again, so the new row comes from the server and is not added by hand.
 */
import { html } from 'lit';
import {
  consoleFrame,
  consoleSession,
  dataTable,
  fileSize,
  formDialog,
  type Reply,
  request,
  uploadField,
  type View,
} from '#kit';

interface Drawing {
  name: string;
  size: number;
  by: string;
}

/**
 * Here the server answers with a bare name, which is wrapped into the object the session works
 * with.
 */
const who = (reply: Reply<string>) => (reply.ok ? { name: reply.data } : null);
const session = consoleSession({
  who: async () => who(await request('/api/me')),
  signIn: {
    title: '登录图纸柜',
    fields: [
      { name: 'name', label: '账号', required: '请输入账号' },
      { name: 'password', label: '密码', kind: 'password', required: '请输入密码' },
    ],
    send: async (body) => {
      const reply = await request('/api/login', { body });
      return who(reply) ?? reply;
    },
  },
  signOut: () => request('/api/logout', { method: 'POST' }),
});

function drawings(): View {
  const table = dataTable<Drawing>({
    label: '图纸',
    key: ({ name }) => name,
    load: async (signal) => {
      const reply = await session.request<Drawing[]>('/api/drawings', { signal });
      // The rows on success, otherwise the reply itself, so a failure is not turned into an empty
      // list.
      return reply.ok ? reply.data : reply;
    },
    columns: [
      { title: '名称', value: ({ name }) => name },
      { title: '大小', value: ({ size }) => size, cell: ({ size }) => fileSize(size) },
      { title: '上传人', value: ({ by }) => by },
    ],
    empty: '还没有图纸',
  });
  const file = uploadField({ accept: '.pdf' });
  const add = async () => {
    // One file field serves every opening of the dialog, so the previous choice is cleared first.
    file.clear();
    const done = await formDialog({
      title: '上传图纸',
      fields: [{ name: 'file', label: '文件', control: file, required: '先选文件' }],
      submit: '上传',
      // The file's name becomes the last part of the address and is encoded, since it may hold
      // spaces or slashes. The field is required, which is what the non-null mark relies on.
      send: () => file.send(`/api/drawings/${encodeURIComponent(file.value!.name)}`, { method: 'PUT' }),
    });
    if (done) void table.load();
  };
  const draw = () => html`<button class="primary" @click=${add}>上传图纸</button>${table.element}`;
  return { id: 'drawings', label: '图纸', enter: () => void table.load(), draw };
}

consoleFrame({ title: '图纸柜', session, views: () => [drawings()] });
