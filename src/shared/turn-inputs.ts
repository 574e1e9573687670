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
