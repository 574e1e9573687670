import type { JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';

/** Who acts on the other device. */
export type SessionActor = 'user' | 'personal_assistant';

/** The states of a session as other devices see them. */
export type SessionState =
  | 'dormant'
  | 'starting'
  | 'idle'
  | 'running'
  | 'action_required'
  | 'stopped'
  | 'error';

export interface RequestContext {
  requestId: string;
  /** The computer that the request is for. */
  runtimeId: string;
  actorType?: SessionActor;
  /** An ISO 8601 time. */
  deadlineAt?: string;
}

interface SdkRequest {
  context: RequestContext;
}

export interface SessionRequest extends SdkRequest {
  sessionId: string;
}

export interface SessionExtraData {
  /** Present if the session streams audio. */
  eva_audio_stream?: Record<string, never>;
  personal_assistant?: { pa_str: string };
}

/** A task as other devices see it. Times are ISO 8601 texts. */
export interface SdkSession {
  projectId: string | null;
  runtimeId: string;
  sessionId: string;
  agentId: string;
  title?: string;
  workspace: { workspaceId: string; displayName: string };
  runtimeState: SessionState;
  pinned: boolean;
  /** Set if the task has a result that the user has not seen. */
  unread?: true;
  archived: boolean;
  archivedAt?: string;
  createdAt: string;
  updatedAt: string;
  version: number;
  eventStreamId: string;
  /** 0 if the session has no events. */
  lastEventSeq: number;
  modelId?: string;
  modeId?: string;
  thinkingLevel?: string;
  extraData?: SessionExtraData;
}

export interface SessionResult {
  session: SdkSession;
}

export type ArchivedFilter = 'active_only' | 'archived_only' | 'all';

export interface ListSessionsRequest extends SdkRequest {
  /** Only the sessions that the personal assistant has started for this origin. */
  origin?: string;
  pageSize?: number;
  archivedFilter?: ArchivedFilter;
  query?: string;
  pageToken?: string;
}

export interface SessionPage {
  sessions: SdkSession[];
  /** Absent on the last page. */
  nextPageToken?: string;
}

export interface SessionTurnMeta {
  pa_str?: string;
  channel?: string;
  externalTurnId?: string;
}

export interface CreateSessionRequest extends SdkRequest {
  idempotencyKey: string;
  agentId: string;
  workspace?: { workspaceId: string };
  projectId?: string;
  title?: string;
  modelId?: string;
  modeId?: string;
  thinkingLevel?: string;
  extraData?: SessionExtraData;
  initialTurn?: {
    operationId: string;
    /** The content blocks of the prompt. */
    prompt: unknown[];
    meta?: Record<string, unknown>;
  };
}

export type SessionUpdateField = 'title' | 'pinned' | 'projectId';

export interface UpdateSessionRequest extends SessionRequest {
  idempotencyKey: string;
  updateMask: SessionUpdateField[];
  patch: { title?: string | null; pinned?: boolean | null; projectId?: string | null };
  /** The project that the session is taken out of. */
  expectedProjectId?: string;
}

export interface ArchiveSessionRequest extends SessionRequest {
  idempotencyKey: string;
  expectedVersion?: number;
}

export interface ActivateSessionRequest extends SessionRequest {
  operationId: string;
}

export interface SessionActivation extends SessionResult {
  capabilities: Record<string, unknown>;
  /** Whether the session's engine was found dead and was started again. */
  acpSessionReplaced: boolean;
}

/** Reads and changes the tasks of this computer for other devices. */
export interface SessionHost {
  listSessions(request: ListSessionsRequest): Promise<SessionPage>;
  /** Throws `SESSION_NOT_FOUND` for a missing session, and for one of another identity. */
  getSession(request: { sessionId: string }): Promise<SessionResult>;
  /** Resolves once the log of the session has its earlier messages. */
  prepareEvents?(request: { sessionId: string }): Promise<void>;
  createSession(request: CreateSessionRequest): Promise<SessionResult>;
  updateSession(request: UpdateSessionRequest): Promise<SessionResult>;
  archiveSession(request: ArchiveSessionRequest): Promise<SessionResult>;
  activateSession(request: ActivateSessionRequest): Promise<SessionActivation>;
}

/** A turn of a session. The provider adds the fields that the other device shows. */
export interface SdkTurn {
  sessionId: string;
  turnId: string;
  [field: string]: unknown;
}

export interface ListTurnsRequest extends SessionRequest {
  cursor?: number;
  pageSize?: number;
}

export interface TurnPage {
  sessionId: string;
  turns: SdkTurn[];
  hasMore: boolean;
  /** 0 on the last page. */
  nextCursor: number;
}

export interface GetTurnRequest extends SessionRequest {
  turnId: string;
}

export interface TurnProvider {
  listTurns(request: ListTurnsRequest & { cursor: number; pageSize: number }): Promise<TurnPage>;
  getTurn(request: GetTurnRequest): Promise<{ turn: SdkTurn }>;
}

export interface OperationControl {
  ownerType: SessionActor;
  revision: string;
  sessionStatus: SessionState;
  /** When control returns to the assistant, as an ISO 8601 time. */
  releaseAt: string | null;
}

export interface SessionControl {
  sessionId: string;
  control: OperationControl;
}

export interface ChangeOperationControlRequest extends SessionRequest {
  ownerType: SessionActor;
  idempotencyKey: string;
  expectedRevision?: string;
}

export interface OperationControlProvider {
  getOperationControl(request: { sessionId: string }): Promise<SessionControl>;
  changeOperationControl(request: ChangeOperationControlRequest): Promise<SessionControl>;
}

export interface SessionOutput {
  sessionId: string;
  files: {
    /** The name of an entry of the output directory itself. */
    relativePath: string;
    type: 'file' | 'directory';
    sizeBytes?: number;
    /** Milliseconds since the epoch. */
    updatedAt: number;
  }[];
  /** What could not be listed. */
  degraded: string[];
}

export interface SessionOutputProvider {
  getSessionOutput(request: { sessionId: string }): Promise<SessionOutput>;
}

export interface ExecutionContext {
  sessionId: string;
  runtimeState: SessionState;
  currentTurnId: string | null;
  pendingRequests: Record<string, unknown>[];
}

export interface ExecutionContextProvider {
  getExecutionContext(request: { sessionId: string }): Promise<ExecutionContext>;
}

export interface DispatchAcpRequest extends SessionRequest {
  /** Names the request, so that a repetition is recognised. */
  operationId: string;
  jsonRpcMessage: JsonRpcMessage;
}

export interface AcpDispatcher {
  /**
   * Handles one message of another device and returns its JSON answer. The answer is kept, so that a repeated message
   * gets it again. Because the application may end before that, a prompt takes its turn's id from `operationId`.
   */
  dispatchAcp(request: DispatchAcpRequest): Promise<unknown>;
}

export interface UploadArtifactRequest extends SessionRequest {
  transferId: string;
  relativePath: string;
  expectedSizeBytes: number;
  expectedFileVersion: string;
  expectedSha256: string;
}

export interface InspectArtifactRequest extends SessionRequest {
  relativePath: string;
}

/** What an upload of the file has to name. */
export interface ArtifactDescription {
  sessionId: string;
  sizeBytes: number;
  fileVersion: string;
  sha256: string;
}

/** Hands files of a session to other devices. */
export interface ArtifactHost {
  inspectArtifact(request: InspectArtifactRequest): Promise<ArtifactDescription>;
  /** Resolves when the other device can download the file. */
  uploadArtifact(request: UploadArtifactRequest): Promise<unknown>;
}

interface ProjectMutation extends SdkRequest {
  idempotencyKey: string;
}

export interface CreateProjectRequest extends ProjectMutation {
  name: string;
}

export interface ProjectRequest extends ProjectMutation {
  projectId: string;
}

export interface UpdateProjectRequest extends ProjectRequest {
  name: string;
}

export interface ProjectReceipt {
  projectId: string;
  updatedAt: string;
}

export interface ProjectArchiveReceipt {
  projectId: string;
  archivedAt: string;
  archivedCount: number;
}

export interface ProjectHost {
  createProject(request: CreateProjectRequest): Promise<ProjectReceipt>;
  updateProject(request: UpdateProjectRequest): Promise<ProjectReceipt>;
  removeProject(request: ProjectRequest): Promise<ProjectReceipt>;
  archiveProjectSessions(request: ProjectRequest): Promise<ProjectArchiveReceipt>;
}

/** An event that this computer adds to the log of a session. */
export interface SessionEventPublication {
  runtimeId: string;
  sessionId: string;
  /** The current log of the session. */
  eventStreamId: string;
  /** The number that follows that of the log's last event. */
  seq: number;
  eventId: string;
  /** Names what the event was made from. Publishing it again returns the stored event. */
  sourceEventId: string;
  jsonRpcMessage: JsonRpcMessage;
  turnId?: string;
  /** An ISO 8601 time. */
  occurredAt: string;
  /** Whether the event is only read from the log, as the messages before the first connection are. */
  pullOnly?: boolean;
}

export interface SessionEventIdentity {
  eventStreamId: string;
  seq: number;
  eventId: string;
}

export interface SessionEventAck extends SessionEventIdentity {
  sessionId: string;
}

/** An event on its way to the user's other devices. */
export interface OutboundEvent extends SessionEventIdentity {
  runtimeId: string;
  sessionId: string;
  turnId?: string;
  jsonRpcMessage: JsonRpcMessage;
  occurredAt: string;
}

/** An event as it is read from the log. */
export interface SessionEventRecord {
  eventId: string;
  seqId: number;
  /** The numbers of the events that the record stands for, such as the pieces of a text. */
  seqIds: number[];
  raw: Record<string, unknown>;
  meta: { sourceEventId: string; eventStreamId: string };
  type: 'acp_jsonrpc';
  method?: string;
  turnId?: string;
  createdAt: string;
}

export interface ListSessionEventsRequest extends SessionRequest {
  afterSeq: number;
  pageSize?: number;
  /** The log that `afterSeq` refers to. If it has been replaced, the page starts at the beginning of the new one. */
  eventStreamId?: string;
}

export interface SessionEventPage {
  sessionId: string;
  eventStreamId: string;
  events: SessionEventRecord[];
  /** The `afterSeq` of the next page. It is lower than that of the request if the log has fewer events. */
  nextSeq: number;
  hasMore: boolean;
}
