import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { startTamblo } from '../test/start-stand-in.ts';
import { createTambloApiRequest } from '../api/requests.ts';
import { uploadFileToConversationDrive } from './conversation-drive.ts';
import { readDriveFirstPayload } from './drive-first-gate.ts';

it.each([
  ['/topapi/v2/user/get', { errcode: 60121 }, 'details failed: 60121 unknown error'],
  ['/topapi/v2/user/get', { errcode: 0, result: {} }, 'details failed: unionid is missing'],
  ['/v1.0/convFile/conversations/spaces/query', {}, 'storage space failed: spaceId is missing'],
  ['/v1.0/storage/spaces/42/files/multiPartUploadInfos/init', {}, 'uploadKey is missing'],
  [
    '/v1.0/storage/spaces/files/multiPartUploadInfos/query',
    { multipartHeaderSignatureInfos: [] },
    'upload URL or headers are missing',
  ],
  ['/v1.0/storage/spaces/42/files/commit', { dentry: { id: 1 } }, 'dentry uuid is missing'],
])('names the step that failed: %s', async (step, body, expected) => {
  const tamblo = await startTamblo();
  tamblo.intercept = ({ path }) => (path === step ? { body } : undefined);
  const upload = uploadFileToConversationDrive({
    filePath: import.meta.filename,
    userId: 'staff-ann',
    openConversationId: 'team',
    accessToken: 'open-token',
    cacheScope: tamblo.origin,
    request: createTambloApiRequest(tamblo.endpoints),
    log: silentLogger,
  });
  await expect(upload).rejects.toThrow(expected);
});

it.each([
  ['true', true],
  [{ enabled: true }, true],
  [{ enabled: 'yes' }, false],
  ['not JSON', false],
  [[true], false],
  [1, false],
])('reads the gate value %j as %s', (payload, expected) => {
  expect(readDriveFirstPayload(payload, silentLogger)).toBe(expected);
});
