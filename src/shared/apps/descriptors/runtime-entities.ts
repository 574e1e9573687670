import { readExactRecord } from '../errors.ts';
import { isPlainRecord } from '../../json.ts';
import { isBoundedIdentifier } from './identifiers.ts';

const definitionOperations = [
  'provideAgent',
  'provideAgentContext',
  'provideHome',
  'onInstall',
] as const;

/** The part of an application that calls the host. */
export type RuntimeEntityIdentity =
  | { readonly kind: 'definition'; readonly operation: (typeof definitionOperations)[number] }
  | { readonly kind: 'main'; readonly mainInstanceId: string }
  | { readonly kind: 'service'; readonly serviceId: string; readonly serviceInstanceId: string };

export function isRuntimeEntityIdentity(value: unknown): value is RuntimeEntityIdentity {
  if (!isPlainRecord(value)) return false;
  switch (value.kind) {
    case 'definition': {
      const operation = readExactRecord(value, ['kind', 'operation'])?.operation;
      return definitionOperations.some((name) => name === operation);
    }
    case 'main':
      return isBoundedIdentifier(
        readExactRecord(value, ['kind', 'mainInstanceId'])?.mainInstanceId,
      );
    case 'service': {
      const entity = readExactRecord(value, ['kind', 'serviceId', 'serviceInstanceId']);
      return (
        isBoundedIdentifier(entity?.serviceId) && isBoundedIdentifier(entity?.serviceInstanceId)
      );
    }
    default:
      return false;
  }
}
