/** The surface from which a turn input was submitted. */
export type TurnInputSource =
  | 'desktop'
  | 'im'
  | 'cron'
  | 'remote-control'
  | 'mobile-remote'
  | 'mcp'
  | 'system'
  | 'nkapp'
  | 'nkapp-view';

/** Returns whether the user has written the input, in a window, on the phone or on another computer. */
export function isFromUser(source: TurnInputSource): boolean {
  return source === 'desktop' || source === 'mobile-remote' || source === 'remote-control';
}

export type TurnInputState =
  | 'queued'
  | 'starting'
  | 'start_failed'
  | 'steering'
  | 'steer_failed'
  | 'steer_accepted'
  | 'consumed'
  | 'removed'
  | 'steer_unhandled'
  | 'cancelled';
