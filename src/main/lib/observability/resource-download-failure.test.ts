import { expect, test } from 'vitest';
import { trackResourceDownloadFailure } from './resource-download-failure.ts';

const failure = {
  scene: 'cli',
  resource: 'tool',
  resourceUrl: 'https://u:p@cdn.example/a.zip?t=1',
};

function track(fields: object): Record<string, unknown> {
  const events: Record<string, unknown>[] = [];
  const tracking = { track: (event: Record<string, unknown>) => void events.push(event) };
  trackResourceDownloadFailure({ ...failure, ...fields }, tracking);
  return events[0]!;
}

test.each([
  [undefined, 'unknown', undefined],
  [Object.assign(new Error('timed out'), { statusCode: 404 }), 'http_error', 404],
  [new Error('server said 503'), 'network_error', undefined],
  [new Error('HTTP 503 from the server'), 'http_error', 503],
  [new DOMException('stopped', 'AbortError'), 'timeout', undefined],
  [new Error('Request Timed Out'), 'timeout', undefined],
])('classifies %s', (error, failureType, httpStatus) => {
  const event = track({ error });
  expect(event).toMatchObject({
    failure_type: failureType,
    resource_url: 'https://cdn.example/a.zip',
  });
  expect(event.http_status).toBe(httpStatus);
  expect('error_message' in event).toBe(error !== undefined);
});

test('prefers what the caller knows, and never throws', () => {
  const known = { failureType: 'http_error', httpStatus: 500, extra: { version: 'x' } };
  expect(track({ error: new Error('timeout'), version: '1', ...known })).toMatchObject({
    failure_type: 'http_error',
    http_status: 500,
    version: 'x',
  });
  const broken = {
    track() {
      throw new Error('closed');
    },
  };
  expect(() => trackResourceDownloadFailure(failure, broken)).not.toThrow();
});
