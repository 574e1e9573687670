type AccountState = 'connected' | 'disconnected';

/** Summarises a built-in connector in one word. */
export function builtinConnectorStatus(
  isEnabled: boolean,
  authState: AccountState = 'connected',
): 'disabled' | 'needs-auth' | 'connected' {
  if (!isEnabled) return 'disabled';
  return authState === 'connected' ? 'connected' : 'needs-auth';
}

/** A connector that is on has no tools until its runtime has started. */
export function computerUseConnectorStatus(
  isEnabled: boolean,
  isRegistered: boolean,
): 'disabled' | 'pending' | 'connected' {
  if (!isEnabled) return 'disabled';
  return isRegistered ? 'connected' : 'pending';
}
