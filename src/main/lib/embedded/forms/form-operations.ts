import type { CallToolResult } from '@modelcontextprotocol/client';
import { callErrorCodeKey } from '#main/lib/mcp/connector-service/app-tools.ts';
import type { FormJournal, FormOperation, FormState } from '#shared/embedded-apps/forms.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  applyA2uiMessages,
  type OwnedSurfaces,
  parseA2uiPayload,
  readA2uiContent,
  toDataMessages,
  withoutReplaced,
} from './form-messages.ts';

/** With these codes, the application may have carried out a call that has no answer. */
const lostAnswerCodes = [
  'WORKER_EXITED',
  'TRANSPORT_CLOSED',
  'HOST_SHUTTING_DOWN',
  'INVOCATION_CANCELLED',
  'INVOCATION_TIMEOUT',
  'CONNECTION_CLOSED',
  'REQUEST_TIMEOUT',
];

/** Older ones are forgotten. They only answer repeated requests. */
const maxOperations = 20;

export interface Binding {
  readonly journal: FormJournal;
  readonly state: FormState;
  readonly surfaces: OwnedSurfaces;
}

export function hasStatus(
  { operations }: FormState,
  ...statuses: FormOperation['status'][]
): boolean {
  return operations.some(({ status }) => statuses.includes(status));
}

export function assertSettled(state: FormState): void {
  if (hasStatus(state, 'pending', 'unknown')) {
    throw new Error('A2UI action result requires verification');
  }
}

export function withOperation(binding: Binding, operation: FormOperation): Binding {
  const others = binding.state.operations.filter(
    ({ requestId }) => requestId !== operation.requestId,
  );
  const operations = [...others, operation].slice(-maxOperations);
  return { ...binding, state: { ...binding.state, operations } };
}

export function applyResult(
  binding: Binding,
  { isError, content, _meta: meta }: CallToolResult,
): Pick<FormOperation, 'status' | 'error'> & { next: Binding } {
  if (isError) {
    const texts = content.flatMap((block) => (block.type === 'text' ? [block.text] : []));
    const isLost = lostAnswerCodes.some((code) => code === meta?.[callErrorCodeKey]);
    const status = isLost ? 'unknown' : 'failed';
    return { next: binding, status, error: texts.join('\n').replace(/^Error: /, '') };
  }
  try {
    const messages = readA2uiContent(content);
    if (messages.length === 0) return { next: binding, status: 'succeeded' };
    const { journal, state } = binding;
    const surfaces = applyA2uiMessages(binding.surfaces, messages);
    const all = [...journal.presentationMessages, ...toDataMessages(state.drafts), ...messages];
    const presentationMessages = parseA2uiPayload(JSON.stringify(withoutReplaced(all)));
    const next = {
      journal: { ...journal, presentationMessages },
      state: { ...state, drafts: [] },
      surfaces,
    };
    return { next, status: 'succeeded' };
  } catch (error) {
    // The application has done its work, but its answer cannot be shown.
    return { next: binding, status: 'succeeded', error: errorMessage(error) };
  }
}
