import { appendFileSync, readdirSync, renameSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startTestBackend } from '../test-backend.ts';

const storePath = '/nuvik-code/task/output/a b.txt';
const upload = {
  operation: 'upload',
  path: storePath,
  size: 5,
  chunk_size: 3,
  mime_type: 'text/plain',
  metadata: {},
};

test('an upload continues after each restart, and its file can be found and read', async () => {
  const folder = temporaryDirectory();
  const restart = async () => {
    const backend = await startTestBackend({ folder });
    onTestFinished(() => backend.close());
    const headers = { authorization: `Bearer ${backend.signIn().accessToken}` };
    const call = async (method: string, target: string, body?: string | object) => {
      const url = `${serviceOrigins.api}/api/duxo/v1${target}`;
      const text = typeof body === 'object' ? JSON.stringify(body) : body;
      const response = await backend.fetch(url, { method, headers, body: text });
      return (await response.json()) as Record<string, string>;
    };
    return { ...backend, call };
  };

  const first = await restart();
  const { session_id: id } = await first.call('POST', '/upload', upload);
  await first.call('PUT', `/upload/${id}/chunks/0`, 'one');
  await first.close();
  const incoming = path.join(folder, 'files', 'incoming');
  appendFileSync(path.join(incoming, `${id}.jsonl`), '[1');

  const second = await restart();
  expect(await second.call('GET', `/upload/${id}`)).toMatchObject({
    uploaded_chunks: [0],
    status: 'uploading',
  });
  expect(await second.call('POST', `/upload/${id}/complete`)).toEqual({
    code: 'UPLOAD_INCOMPLETE',
  });
  await second.call('PUT', `/upload/${id}/chunks/1`, 'le');
  await second.close();
  // The process ended after it had moved the file and before it listed it.
  const [owner = ''] = readdirSync(path.dirname(incoming)).filter((name) => name !== 'incoming');
  renameSync(path.join(incoming, id!), path.join(folder, 'files', owner, id!));

  const third = await restart();
  const result = await third.call('POST', `/upload/${id}/complete`);
  expect(result).toMatchObject({ path: storePath, size: 5, session_id: id });
  await third.close();

  const { call, fetch } = await restart();
  expect(await call('GET', `/upload/${id}`)).toMatchObject({ status: 'completed', result });
  const file = await call('GET', `/files/${encodeURIComponent(storePath)}?mode=download`);
  expect(file.modified_at).toBe(result.modified_at);
  expect(await (await fetch(file.presigned_url!)).text()).toBe('onele');
  const list = async (target: string) => {
    const { items } = await call('GET', `/directories/${encodeURIComponent(target)}`);
    const listed = items as unknown as { path: string; is_directory: boolean }[];
    return listed.map((item) => [item.path, item.is_directory]);
  };
  expect(await list('/nuvik-code/task')).toEqual([['/nuvik-code/task/output', true]]);
  expect(await list('/nuvik-code/task/output')).toEqual([[storePath, false]]);

  expect(await call('GET', `/artifacts/duxo_file/${result.resource_id}`)).toMatchObject({
    origin: { session_id: 'task' },
  });

  await call('DELETE', `/artifacts/duxo_file/${result.resource_id}`);
  expect(await call('POST', `/upload/${id}/complete`)).toEqual({ code: 'UPLOAD_NOT_FOUND' });
  expect(await call('GET', `/files/${encodeURIComponent(storePath)}`)).toEqual({
    code: 'FILE_NOT_FOUND',
  });
});
