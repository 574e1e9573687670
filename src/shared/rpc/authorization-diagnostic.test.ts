import { expect, it } from 'vitest';
import { CodedError } from '../errors.ts';
import {
  AuthorizationDiagnosticError,
  localAuthorizationDiagnostic,
  readAuthorizationDiagnostic,
} from './authorization-diagnostic.ts';

it('reaches the page and becomes the same record there', () => {
  const diagnostic = { source: 'gateway', stage: 'query', code: 'denied', httpStatus: 403 };
  const error = new AuthorizationDiagnosticError({ ...diagnostic, requestId: '' });
  expect(error.message).toBe('denied');
  expect(Object.keys(error.trpcDetails)).not.toContain('authorizationRequestId');
  const received = { data: { code: 'FORBIDDEN', details: error.trpcDetails } };
  expect(readAuthorizationDiagnostic(received)).toEqual(diagnostic);
  expect(localAuthorizationDiagnostic(received, 'other')).toEqual(diagnostic);
  expect(readAuthorizationDiagnostic({ data: { details: { kind: 'disk' } } })).toBeUndefined();
  expect(() => new AuthorizationDiagnosticError({ ...diagnostic, httpStatus: 4.5 })).toThrow(
    'httpStatus',
  );
});

it('tells a refusal of this side from what nobody can explain', () => {
  const sourceOf = (error: unknown) => localAuthorizationDiagnostic(error, 'query').source;
  expect(sourceOf(new CodedError('AUTHORIZATION_TIMEOUT'))).toBe('client');
  expect(sourceOf(new Error('Lost'))).toBe('unknown');
});
