import * as z from 'zod';
import { modelFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { defineSubChatField } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getAllPinnedTaskIds } from '#main/lib/data/sidebar/layout-orders.ts';
import { readLayout } from '#main/lib/data/sidebar/sidebar-layout.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import type { CreateSessionRequest, SdkSession, SessionState } from '../session-sdk/api.ts';
import { DesktopSessionSdkError, invalidRequest } from '../session-sdk/errors.ts';
import { getSessionEventStreams, INITIAL_EVENT_STREAM_ID } from '../session-sdk/event-streams.ts';
import { findLocalProjectId, toPublicProjectId } from './project-ids.ts';
import { ensureWorkspaceIds } from './workspace-ids.ts';

/** Whether the conversation streams audio. */
export const evaAudioStream = defineSubChatField({
  name: 'evaAudioStream',
  schema: z.boolean(),
  sync: false,
});

/** What is stored about a task that other devices see. */
export interface SessionRow {
  sessionId: string;
  title: string | null;
  projectName: string | null;
  localProjectId: string | null;
  /** The id of the task's group in the sidebar, which is pinned in place of the task. */
  sidebarTaskId: string | null;
  archivedAt: Date | null;
  createdAt: Date | null;
  updatedAt: Date | null;
  version: number | null;
  modelLevel: string | null;
  /** The `ext` text of the latest conversation. */
  subChatExt: string | null;
  workspaceRoot: string;
}

export interface SessionSummary {
  runtimeId: string;
  sessionId: string;
  agentId: string;
  title: string | null;
  workspace: { workspaceId: string; displayName: string };
  runtimeState: SidebarTask['state'];
  localProjectId: string | null;
  pinned: boolean;
  archivedAt: Date | null;
  createdAt: Date;
  updatedAt: Date;
  version: number;
  eventStreamId: string;
  lastEventSeq: number;
  modelId: string | null;
  thinkingLevel?: string;
  evaAudioStream: boolean;
}

interface SummaryContext {
  runtimeId: string;
  agentId: string;
  getRuntimeState: (sessionId: string) => SidebarTask['state'];
  pinnedTaskIds?: ReadonlySet<string>;
}

const clientStates: Record<SidebarTask['state'], SessionState> = {
  idle: 'idle',
  working: 'running',
  waiting: 'action_required',
  failed: 'error',
};

/** Completes the rows by what other tables and the running turns say. */
export function projectSessions(
  rows: readonly SessionRow[],
  context: SummaryContext,
): SessionSummary[] {
  if (rows.length === 0) return [];
  const { runtimeId, agentId, getRuntimeState } = context;
  const pinned = context.pinnedTaskIds ?? getAllPinnedTaskIds(readLayout());
  const sessionIds = rows.map(({ sessionId }) => sessionId);
  const streams = getSessionEventStreams(runtimeId, sessionIds);
  const workspaceIds = ensureWorkspaceIds(
    rows.map(({ sessionId, workspaceRoot: root }) => ({ sessionId, root })),
  );
  return rows.map((row) => {
    const { sessionId, modelLevel } = row;
    const stream = streams.get(sessionId);
    const ext = { ext: row.subChatExt };
    const thinking = modelFields.modelThinking.read(ext);
    return {
      runtimeId,
      sessionId,
      agentId,
      title: row.title,
      workspace: {
        workspaceId: workspaceIds.get(sessionId)!,
        displayName: row.projectName ?? '',
      },
      runtimeState: getRuntimeState(sessionId),
      localProjectId: row.localProjectId,
      pinned: pinned.has(row.sidebarTaskId ?? sessionId),
      archivedAt: row.archivedAt,
      createdAt: row.createdAt ?? new Date(0),
      updatedAt: row.updatedAt ?? new Date(0),
      version: row.version ?? 0,
      eventStreamId: stream?.eventStreamId ?? INITIAL_EVENT_STREAM_ID,
      lastEventSeq: stream?.highWatermarkSeq ?? 0,
      modelId: modelLevel,
      // The level that was chosen for another model says nothing about this one.
      ...(thinking && thinking.route.modeKey === modelLevel && { thinkingLevel: thinking.level }),
      evaAudioStream: evaAudioStream.read(ext) === true,
    };
  });
}

export function toSdkSession(summary: SessionSummary): SdkSession {
  const { title, localProjectId, archivedAt, modelId, thinkingLevel } = summary;
  return {
    projectId: localProjectId === null ? null : toPublicProjectId(localProjectId),
    runtimeId: summary.runtimeId,
    sessionId: summary.sessionId,
    agentId: summary.agentId,
    ...(title !== null && { title }),
    workspace: summary.workspace,
    runtimeState: clientStates[summary.runtimeState],
    pinned: summary.pinned,
    archived: archivedAt !== null,
    ...(archivedAt && { archivedAt: archivedAt.toISOString() }),
    createdAt: summary.createdAt.toISOString(),
    updatedAt: summary.updatedAt.toISOString(),
    version: summary.version,
    eventStreamId: summary.eventStreamId,
    lastEventSeq: summary.lastEventSeq,
    ...(modelId !== null && { modelId, modeId: modelId }),
    ...(thinkingLevel !== undefined && { thinkingLevel }),
    ...(summary.evaAudioStream && { extraData: { eva_audio_stream: {} } }),
  };
}

export interface HostCreateSessionInput extends Pick<
  CreateSessionRequest,
  'agentId' | 'workspace' | 'title' | 'modelId' | 'modeId' | 'thinkingLevel' | 'initialTurn'
> {
  /** The local id. */
  projectId?: string;
  evaAudioStream?: true;
}

/** Throws if the request names both a project and a workspace, or a project that does not exist. */
export function toHostCreateSessionInput(request: CreateSessionRequest): HostCreateSessionInput {
  const { agentId, workspace, title, modelId, modeId, thinkingLevel, initialTurn } = request;
  if (request.projectId !== undefined && workspace !== undefined) {
    throw invalidRequest('projectId is exclusive with workspace');
  }
  const projectId = request.projectId && findLocalProjectId(request.projectId);
  if (request.projectId !== undefined && !projectId) {
    throw new DesktopSessionSdkError('NOT_FOUND', 'PROJECT_NOT_FOUND', 'no such project');
  }
  return {
    agentId,
    ...(workspace && { workspace }),
    ...(title !== undefined && { title }),
    ...(modelId !== undefined && { modelId }),
    ...(modeId !== undefined && { modeId }),
    ...(thinkingLevel !== undefined && { thinkingLevel }),
    ...(projectId && { projectId }),
    ...(request.extraData?.eva_audio_stream && { evaAudioStream: true }),
    ...(initialTurn && { initialTurn }),
  };
}
