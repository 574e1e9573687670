/**
 * What a call of a tool changes:
 * - `read`: nothing, apart from new files among the user's downloads
 * - `write`: something that only the user sees
 * - `edit`: something that others may be able to read, which the worker finds out (`CallDescription.readers`)
 * - `send`: other people are told, for example by mail or an invitation
 * - `delete`: something is lost or moved to the trash
 * - `share`: other people gain or lose access
 */
export type ToolEffect = 'read' | 'write' | 'edit' | 'send' | 'delete' | 'share';

export interface ConnectorTool {
  effect: ToolEffect;
  /**
   * The arguments that name local files which the tool uploads or attaches, each a path or a list of paths. The worker
   * can read every file of the user, so the host checks that the calling agent may read these.
   */
  localFiles?: readonly string[];
  /** The arguments that name files or folders to which the tool writes. The agent must be allowed to write there. */
  localTargets?: readonly string[];
  /** Set for a tool with the effect `send` that only edits if the call has no recipients, such as a new event. */
  isEditWithoutRecipients?: boolean;
}

/** A connector's tools, by sub-connector and name. */
export type SubConnectorTools = Readonly<Record<string, Readonly<Record<string, ConnectorTool>>>>;

/** Other people may notice these, or something is lost, so the user is asked before each call. */
export function needsConfirmation({ effect }: ConnectorTool): boolean {
  return effect !== 'read' && effect !== 'write';
}
