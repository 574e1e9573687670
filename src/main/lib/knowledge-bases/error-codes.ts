import { CodedError } from '#shared/errors.ts';

type KnowledgeBaseErrorCode =
  | 'AUTHENTICATION_REQUIRED'
  | 'KNOWLEDGE_BASE_ARCHIVE_TOO_LARGE'
  | 'KNOWLEDGE_BASE_NOT_FOUND'
  | 'NOTEBOOK_REQUEST_FAILED';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    knowledgeBases: KnowledgeBaseErrorCode;
  }
}

export class KnowledgeBaseSearchError extends CodedError {
  constructor(code: KnowledgeBaseErrorCode, message: string) {
    super(code, { message, details: { kind: 'knowledge-base', reason: code } });
  }
}

export function notAuthenticated(): KnowledgeBaseSearchError {
  return new KnowledgeBaseSearchError(
    'AUTHENTICATION_REQUIRED',
    'Not authenticated: no active user available',
  );
}

export function notebookNotFound(notebookId: string): KnowledgeBaseSearchError {
  return new KnowledgeBaseSearchError(
    'KNOWLEDGE_BASE_NOT_FOUND',
    `Knowledge base not found: ${notebookId}`,
  );
}
