type DesktopTaskState =
  | 'starting'
  | 'running'
  | 'completed'
  | 'failed'
  | 'cancelled'
  /** The turn has ended without our seeing how. The session's history shows it. */
  | 'unknown';

export interface DesktopTaskEvent {
  type: string;
  [field: string]: unknown;
}

/** A task that another program has started here. The fields have the names that the program sees. */
export interface DesktopTask {
  /** The request id that the program has chosen. */
  task_id: string;
  session_id: string;
  /** The identity under which the task was started. */
  owner: string;
  state: DesktopTaskState;
  created_at: string;
  /** The number of the last event. */
  sequence: number;
  events: { sequence: number; event: DesktopTaskEvent }[];
  /** The length of the events as JSON. */
  bytes: number;
  host_turn_id?: string;
  turn_id?: string;
  /** Tells a repeated request from another one with the same id. */
  fingerprint?: string;
  answer?: string;
  error?: string;
  reported_error?: unknown;
}

const terminalTaskStates: ReadonlySet<DesktopTaskState> = new Set([
  'completed',
  'failed',
  'cancelled',
  'unknown',
]);

export function isTerminal({ state }: DesktopTask): boolean {
  return terminalTaskStates.has(state);
}

export interface DesktopTaskView {
  task_id: string;
  session_id: string;
  turn_id: string | undefined;
  status: DesktopTaskState | 'waiting_for_input';
  terminal: boolean;
  created_at: string;
  last_sequence: number;
  /** The questions and approvals that wait for the user. */
  actions: unknown[];
  answer?: string;
  answer_is_final?: boolean;
  answer_may_be_truncated?: boolean;
  error?: string;
  reported_error?: unknown;
  /** The task is forgotten when the application ends, or when newer tasks need its place. */
  retention: 'desktop_instance_bounded';
}
