import { isRecord } from '#shared/json.ts';
import type { ExtensionCapabilities } from './agent-event-capabilities.ts';
import { RPC_SERVER_ERROR, RpcError } from './errors.ts';
import { hasExactKeys, isSafeInteger } from './json-data.ts';
import { ANNOTATIONS_EXTENSION } from './protocol.ts';

export type AnnotationOperation =
  | 'snapshot'
  | 'changed'
  | 'change'
  | 'changeV2'
  | 'activate'
  | 'activation-registration'
  | 'update'
  | 'remove';

/** The capability entry of either end, under `nuvikwork/annotations/v1`. */
export interface AnnotationCapabilities {
  representation: { version: 1 };
  /** The largest annotation message that this end accepts. */
  receive: { maxMessageBytes: number };
  content?: { version: 1 | 2 };
  changeEvents?: true;
  changeEventsV2?: true;
  sourceBindings?: true;
}

/** The two ends of a connection, as far as the annotation rules read them. */
export interface AnnotationPeers {
  getLocalCapabilities(): ExtensionCapabilities;
  getPeerCapabilities(): ExtensionCapabilities | undefined;
}

export function hasAnnotationRepresentation(
  capabilities: ExtensionCapabilities | undefined,
): boolean {
  const entry = readEntry(capabilities);
  return (
    hasExactKeys(entry?.representation, ['version']) &&
    entry.representation.version === 1 &&
    getAnnotationMessageLimit(capabilities) !== undefined &&
    hasExactKeys(entry.receive, ['maxMessageBytes'])
  );
}

/** Returns the largest annotation message that an end accepts, if it names a limit. */
export function getAnnotationMessageLimit(
  capabilities: ExtensionCapabilities | undefined,
): number | undefined {
  const receive = readEntry(capabilities)?.receive;
  const limit = isRecord(receive) ? receive.maxMessageBytes : undefined;
  return isSafeInteger(limit, 1) ? limit : undefined;
}

function readEntry(
  capabilities: ExtensionCapabilities | undefined,
): Record<string, unknown> | undefined {
  const entry = capabilities?.experimental?.[ANNOTATIONS_EXTENSION];
  return isRecord(entry) ? entry : undefined;
}

/** Throws an `RpcError` if either end has not declared what an annotation message needs. */
export function assertAnnotationMessageSupported(
  peers: AnnotationPeers,
  operation: AnnotationOperation,
  part: 'params' | 'result',
  value: unknown,
): void {
  const entries = [peers.getLocalCapabilities(), peers.getPeerCapabilities()].map(readEntry);
  const bothDeclare = (capability: keyof AnnotationCapabilities): boolean =>
    entries.every((entry) => entry?.[capability] === true);
  const message = isRecord(value) ? value : {};

  if (
    (operation === 'change' && !bothDeclare('changeEvents')) ||
    (operation === 'changeV2' && !bothDeclare('changeEventsV2'))
  ) {
    refuse('Annotation change events are unsupported', 'CAPABILITY_UNSUPPORTED');
  }
  if (usesSourceBinding(operation, part, message) && !bothDeclare('sourceBindings')) {
    refuse('Annotation source binding capability is unsupported', 'CAPABILITY_UNSUPPORTED');
  }
  const understandsNewContent = entries.every(
    (entry) => isRecord(entry?.content) && entry.content.version === 2,
  );
  if (!understandsNewContent && getItems(operation, part, message).some(needsNewContent)) {
    refuse('Annotation content version is unsupported', 'CONTENT_UNSUPPORTED');
  }
}

function refuse(message: string, code: string): never {
  throw new RpcError(RPC_SERVER_ERROR, message, { code });
}

const changeOperations: readonly AnnotationOperation[] = ['changed', 'change', 'changeV2'];

function usesSourceBinding(
  operation: AnnotationOperation,
  part: 'params' | 'result',
  message: Record<string, unknown>,
): boolean {
  if (operation === 'snapshot') {
    return message[part === 'params' ? 'sourceId' : 'sourceBinding'] !== undefined;
  }
  return (
    part === 'params' && changeOperations.includes(operation) && message.sourceBinding !== undefined
  );
}

/** Returns the annotations that a message carries. */
export function getItems(
  operation: AnnotationOperation,
  part: 'params' | 'result',
  message: Record<string, unknown>,
): unknown[] {
  if (part === 'params' && operation === 'activate') return [message.annotation];
  const carriesItems =
    part === 'params'
      ? changeOperations.includes(operation)
      : ['snapshot', 'update', 'remove'].includes(operation);
  return carriesItems && Array.isArray(message.items) ? message.items : [];
}

/** Version 1 of the content has no images. */
function needsNewContent(annotation: unknown): boolean {
  return isRecord(annotation) && annotation.images !== undefined;
}
