import {
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { errorMessage } from '#shared/errors.ts';
import { readChange, reportChange } from './setting-change.ts';

type ModeService = Pick<typeof permissionModeService, 'getState' | 'setMode'>;

/** The strictest comes first. */
const modes: readonly PermissionMode[] = [
  'restricted_access',
  'request_approval',
  'auto_review',
  'full_access',
];

/** Lets an agent read the approval mode and make it stricter. Only the user can loosen it. */
export async function handleApprovalMode(
  { action, params }: Pick<CapabilityRequest, 'action' | 'params'>,
  service: ModeService = permissionModeService,
): Promise<CapabilityResult> {
  const { mode, unavailableModes } = service.getState();
  const stricter = modes
    .slice(0, modes.indexOf(mode))
    .filter((other) => !unavailableModes.includes(other));
  if (action === 'open') return succeed('Permissions page opened');
  if (action === 'query') {
    const note = 'The options are stricter modes. Only the user can choose a looser one.';
    return succeed(undefined, { approvalMode: { value: mode, options: stricter, note } });
  }
  if (action !== 'update') return unsupportedAction(action);
  const change = readChange(params, ['approvalMode']);
  if ('error' in change) return fail(change.error);
  const chosen = stricter.find((other) => other === change.value);
  if (!chosen) {
    const offered = stricter.join(', ') || 'none, because the strictest mode is on';
    return fail(`You can only choose a stricter approvalMode than "${mode}": ${offered}.`);
  }
  try {
    await service.setMode(chosen);
  } catch (error) {
    return fail(errorMessage(error));
  }
  return reportChange('approvalMode', mode, chosen);
}
