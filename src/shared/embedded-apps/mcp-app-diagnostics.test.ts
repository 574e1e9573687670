import { expect, test } from 'vitest';
import {
  MCP_APP_DIAGNOSTIC_CHANNEL as type,
  readMcpAppDiagnostic,
  redactMcpAppLogDetails,
  summarizeMcpAppDiagnosticError,
} from './mcp-app-diagnostics.ts';

test.each<[unknown, object]>([
  [new Error('MCP error -32001: it has timed  out'), { errorKind: 'timeout', errorCode: -32001 }],
  [
    { code: -32001, message: 'x' },
    { errorKind: 'timeout', errorCode: -32001 },
  ],
  ['Timeout', { errorKind: 'timeout' }],
  [new Error('error -320010'), { errorKind: 'other' }],
  [
    { code: 7, message: 'ACCESS_DENIED' },
    { errorKind: 'access-or-lifecycle', errorCode: 7 },
  ],
  [new Error('denied'), { errorKind: 'other' }],
  [null, { errorKind: 'other' }],
])('of the failure %j, the log holds %j', (error, summary) => {
  expect(summarizeMcpAppDiagnosticError(error)).toEqual(summary);
});

test('the log holds no text and no address of an embedded app', () => {
  const appUrl = 'http://view.localhost/app?trace=t1&name=Ann';
  const details = {
    error: 'Ann DENIED',
    resourceUri: 'ui://maps/Ann',
    appUrl,
    serverUrl: 'Ann',
    n: 1,
  };
  expect(redactMcpAppLogDetails(details)).toEqual({
    error: { errorKind: 'access-or-lifecycle' },
    resourceUri: 'ui://maps',
    appUrl: 'http://view.localhost',
    traceId: 't1',
    serverUrl: '[redacted]',
    n: 1,
  });
  expect(redactMcpAppLogDetails(new Error('Ann'))).toEqual({ errorKind: 'other' });
  expect(redactMcpAppLogDetails('ready')).toBe('ready');
});

test('a failure that cannot be read breaks nothing', () => {
  const trap = {
    get message(): string {
      throw new Error('trap');
    },
  };
  expect(summarizeMcpAppDiagnosticError(trap)).toEqual({ errorKind: 'unreadable' });
});

test('a document cannot write texts into the log', () => {
  const report = { type, event: 'blocked', directive: 'img-src', errorCode: 4, secret: 'Ann' };
  expect(readMcpAppDiagnostic(report)).toEqual({
    event: 'blocked',
    directive: 'img-src',
    errorCode: 4,
  });
  const forged = { type, event: 'rejection', directive: 'Ann Smith', errorKind: 'Ann' };
  expect(readMcpAppDiagnostic(forged)).toEqual({ event: 'rejection' });
  expect(readMcpAppDiagnostic({ type, event: 'Ann' })).toBeUndefined();
});
