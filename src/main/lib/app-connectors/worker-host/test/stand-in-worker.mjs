// Speaks the protocol of a connector's worker, for tests of the host.
import { McpServer } from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import * as z from 'zod';

const runtime = { token: null, refreshes: 0, revision: 0, isDirty: false, proxy: undefined };
let draft = 'Hello';
const server = new McpServer({ name: 'stand-in', version: '1' });
const reply = (value) => ({ content: [{ type: 'text', text: JSON.stringify(value) }] });
const anything = z.looseObject({});

function tool(name, run) {
  server.registerTool(name, { description: name, inputSchema: anything }, async (input) =>
    reply(await run(input)),
  );
}

tool('internal_apply_proxy', ({ proxyUrl }) => {
  runtime.proxy = proxyUrl;
  return { success: true };
});
tool('internal_hydrate_runtime', ({ token, oauthConfig }) => {
  if (oauthConfig?.clientId === 'broken') return { success: false, error: 'The client is invalid' };
  runtime.token = token ?? null;
  return { success: true };
});
tool('internal_start_pkce', ({ redirectUri }) => ({
  authUrl: `${redirectUri}?state=state-1&code=code-1`,
  state: 'state-1',
}));
tool('internal_complete_pkce', ({ code }) => {
  if (code !== 'code-1') return { success: false, error: 'access_denied' };
  Object.assign(runtime, { token: { accessToken: 'first' }, isDirty: true });
  runtime.revision += 1;
  return { success: true, account: 'ann@example.com' };
});
tool('internal_cancel_pkce', () => ({ success: true }));
tool('internal_get_auth_state', () => ({
  signedIn: runtime.token !== null,
  account: 'ann@example.com',
}));
tool('internal_export_auth_snapshot', ({ consume }) => {
  const { token, isDirty: dirty, revision } = runtime;
  if (consume) runtime.isDirty = false;
  return { token, dirty, revision };
});
tool('internal_logout', () => {
  runtime.token = null;
  return { success: true };
});
tool('internal_describe_call', () => ({ recipients: ['bob@example.com'], content: draft }));
tool('mail_read', () => {
  // The service renews the token with this call.
  Object.assign(runtime, { token: { accessToken: 'renewed' }, isDirty: true });
  runtime.revision += 1;
  return { mail: 'read', proxy: runtime.proxy };
});
tool('mail_send', () => {
  draft = 'Next';
  return { mail: 'sent' };
});
tool('files_crash', () => process.exit(3));
tool('files_hang', () => new Promise(() => {}));

await server.connect(new StdioServerTransport());
