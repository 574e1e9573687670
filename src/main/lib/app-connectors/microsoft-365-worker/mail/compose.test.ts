import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { GraphClient } from '../graph/graph-client.ts';
import { draftMessage } from './compose.ts';

it('leaves no draft behind when the user cancels while a file is attached', async () => {
  const call = new AbortController();
  const requests: string[] = [];
  const deps = {
    auth: { getAccessToken: async () => 'token', graphUrl: 'https://graph.example' },
    async fetch(url: string, { method, signal }: RequestInit = {}) {
      if (url.endsWith('/attachments')) call.abort(new Error('The user has stopped the task'));
      signal?.throwIfAborted();
      requests.push(`${method} ${new URL(url).pathname}`);
      return Response.json({ id: 'draft' });
    },
    log,
  };
  const graph = new GraphClient(deps, { signal: call.signal, reportProgress() {} });
  const mail = { subject: '预算', attachments: [import.meta.filename] };
  await expect(draftMessage(graph, '/me', mail)).rejects.toThrow('stopped the task');
  expect(requests).toEqual(['POST /me/messages', 'DELETE /me/messages/draft']);
});
