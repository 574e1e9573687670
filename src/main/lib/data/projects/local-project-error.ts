import { CodedError } from '#shared/errors.ts';

export class LocalProjectError extends CodedError {
  constructor(
    code:
      | 'PROJECT_NOT_FOUND'
      | 'PROJECT_CHANGED'
      | 'ROOT_PATH_INVALID'
      | 'ROOT_PATH_LIMIT_EXCEEDED'
      | 'CHAT_NOT_FOUND'
      | 'CHAT_NOT_MOVABLE',
  ) {
    super(code, { details: { kind: 'local-project', reason: code } });
  }
}
