import { type CapabilityResult, fail } from './capability.ts';
import type { ConfirmationDecision, ConfirmedAction } from './action-confirmation.ts';

export const NAVIGATION_CONFIRMATION_TIMEOUT_SECONDS = 30;
export const NAVIGATION_CONFIRMATION_COOLDOWN_SECONDS = 60;
export const MCP_CONFIG_CONFIRMATION_TIMEOUT_SECONDS = 60;

const verbs: Readonly<Record<ConfirmedAction, string>> = {
  enable: 'enabling',
  disable: 'disabling',
  disconnect: 'disconnecting',
  uninstall: 'uninstalling',
  approve: 'approving',
};

const noBypass = 'and do not attempt to bypass the confirmation.';
const onlyIfAsked = 'Only try again if the user explicitly asks you to.';

/** Tells the agent why a place was not opened, and that it must not insist. */
export function buildNavigationDeniedMessage(
  { reason }: ConfirmationDecision,
  breadcrumb: readonly string[],
): string {
  const place = `"${breadcrumb.join(' > ')}"`;
  switch (reason) {
    case 'timed_out':
      return `User did not approve navigation to ${place} within ${NAVIGATION_CONFIRMATION_TIMEOUT_SECONDS} seconds. The navigation was cancelled. Do not retry this action automatically, do not try alternate navigation keys, ${noBypass} Ask the user whether they want to try again before making another navigation request.`;
    case 'cooldown':
      return `Navigation to ${place} was recently denied or timed out and is currently suppressed for ${NAVIGATION_CONFIRMATION_COOLDOWN_SECONDS} seconds. Do not retry this action automatically. ${onlyIfAsked}`;
    default:
      return `Navigation confirmation was cancelled before opening ${place}. Do not retry this action automatically, do not try alternate navigation keys, ${noBypass} ${onlyIfAsked}`;
  }
}

/** Tells the agent why a change was not made. `kind` names what would have changed. */
export function buildConfirmationDeniedResult(
  { reason }: ConfirmationDecision,
  action: ConfirmedAction,
  name: string,
  kind = 'custom MCP server',
): CapabilityResult {
  const change = `${verbs[action]} ${kind} "${name}"`;
  const rules = `Do not retry this action automatically, do not try alternate parameter formats, ${noBypass}`;
  return fail(
    reason === 'timed_out'
      ? `User did not approve ${change} within ${MCP_CONFIG_CONFIRMATION_TIMEOUT_SECONDS} seconds. The operation was cancelled. ${rules} Ask the user whether they want to try again before making another request.`
      : `User explicitly cancelled ${change}. ${rules} ${onlyIfAsked}`,
  );
}
