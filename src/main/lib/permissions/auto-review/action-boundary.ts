import type { ToolAction } from '../tool-action.ts';
import type { RequestedAccess } from '../permission-sandbox.ts';
import { isHarmlessCommand } from './harmless-command.ts';
import { classifyLiteralCommand } from './literal-command.ts';
import { readNamedScripts } from '../named-scripts.ts';
import type { ReviewRequest } from './review-answer.ts';

interface ActionFacts {
  /** True if the call reaches outside the task's folders. */
  isOutside: boolean;
  /** True if the sandbox's grants already cover the action. */
  isGranted: boolean;
  /** True for a built-in tool that changes nothing. */
  isBuiltinRead: boolean;
  /** True if a rule of the security policy wants the action confirmed. */
  isFlagged: boolean;
  rulesEnabled: boolean;
  taskFolder: string;
  /** What the sandbox would open for the action. */
  access?: RequestedAccess;
}

export type Boundary = Pick<
  ReviewRequest,
  'boundary' | 'dangerous' | 'permissionExpansion' | 'place' | 'access' | 'readScripts'
>;

/** Says what confines an action of a sandboxed turn, or why nothing does. */
export async function describeBoundary(action: ToolAction, facts: ActionFacts): Promise<Boundary> {
  const { isOutside, isGranted, isBuiltinRead, isFlagged, rulesEnabled } = facts;
  if (isBuiltinRead) return { boundary: 'builtin_operation' };
  switch (action.kind) {
    case 'command': {
      const { command, directory, exported } = action;
      const { taskFolder, access } = facts;
      const isReadOnly = action.isReadOnly || (rulesEnabled && classifyLiteralCommand(command));
      const isHarmless =
        isReadOnly ||
        action.relayedCalls !== undefined ||
        (action.documents.length > 0 &&
          action.documents.every(({ effect }) => effect === 'create' || effect === 'none')) ||
        (!action.usesReplacedPrograms &&
          (await isHarmlessCommand(command, { directory, taskFolder })));
      return {
        boundary: isReadOnly ? 'host_readonly' : 'vzx_shell',
        // The sandbox keeps a command in the task's folder, but not from destroying what is there.
        dangerous: isFlagged || !isHarmless,
        permissionExpansion: access !== undefined,
        place: directory,
        access: access?.places,
        readScripts: () => readNamedScripts(command, { directory, taskFolder, exported }),
      };
    }
    case 'file-change':
    case 'file-read':
    case 'folder-search': {
      const place = action.path;
      if (isGranted) return { boundary: 'authorized_file', place };
      // Other programs run what hidden files hold, and they do so outside the sandbox.
      const dangerous = action.kind === 'file-change' && action.isHidden;
      return { boundary: 'authorized_file', permissionExpansion: isOutside, dangerous, place };
    }
    case 'deletion':
      return { dangerous: true };
    case 'web-page':
      return isGranted ? { boundary: 'builtin_operation' } : {};
    case 'tool':
      return {};
  }
}
