import type { ToolAction } from '../tool-action.ts';
import { classifyLiteralCommand } from './literal-command.ts';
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
}

type Boundary = Pick<ReviewRequest, 'boundary' | 'dangerous' | 'permissionExpansion' | 'place'>;

/** Says what confines an action of a sandboxed turn, or why nothing does. */
export function describeBoundary(action: ToolAction, facts: ActionFacts): Boundary {
  const { isOutside, isGranted, isBuiltinRead, isFlagged, rulesEnabled } = facts;
  if (isBuiltinRead) return { boundary: 'builtin_operation' };
  switch (action.kind) {
    case 'command': {
      const isHarmless =
        action.isReadOnly || (rulesEnabled && classifyLiteralCommand(action.command));
      const boundary = isHarmless ? 'host_readonly' : 'vzx_shell';
      return { boundary, dangerous: isFlagged, place: action.directory };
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
