import { CodedError } from '#shared/errors.ts';

export type LocalProjectErrorCode =
  | 'CHAT_NOT_FOUND'
  | 'CHAT_NOT_MOVABLE'
  | 'LOCAL_PROJECT_NOT_ALLOWED'
  | 'ORDER_REVISION_CONFLICT'
  | 'PROJECT_CHANGED'
  | 'PROJECT_ICON_INVALID'
  | 'PROJECT_NAME_REQUIRED'
  | 'PROJECT_NOT_FOUND'
  | 'ROOT_PATH_INVALID'
  | 'ROOT_PATH_LIMIT_EXCEEDED';

export class LocalProjectError extends CodedError {
  constructor(code: LocalProjectErrorCode, message?: string, details?: { latestOrder: string }) {
    super(code, { message, details: { ...details, kind: 'local-project', reason: code } });
  }
}

export function projectNotFound(): LocalProjectError {
  return new LocalProjectError('PROJECT_NOT_FOUND', 'Project was not found');
}
