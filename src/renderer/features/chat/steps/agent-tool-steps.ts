import {
  BookMarked,
  Brain,
  ChartColumn,
  Database,
  ExternalLink,
  Film,
  Globe,
  History,
  Image,
  Link,
  ListTodo,
  Music,
  Plug,
  ScanEye,
  Search,
  Settings2,
  Sparkles,
} from 'lucide-react';
import {
  selfControlConnectorName,
  selfControlTools,
} from '#shared/app-connectors/self-control-tools.ts';
import { getMemoryDisplayNameFromPath } from '#shared/memory/memory-files.ts';
import { memoryWriteToolNames } from '#shared/memory/memory-records.ts';
import {
  builtinToolPrefix,
  kbSearchToolName,
  mediaReadToolName,
  pageToolNames,
  skillManageToolName,
  taskToolNames,
  webSearchToolName,
} from '#shared/mcp/tool-names.ts';
import { widgetToolNames } from '#shared/messages/widgets.ts';
import type { KnownTool } from './describe-step.ts';

const nothing = () => undefined;
const remember: KnownTool = {
  icon: Brain,
  action: ({ action }) => (action === 'remove' ? 'forget' : 'remember'),
  subject: ({ content, old_text: oldText }) => content ?? oldText,
};

const tools: Record<string, KnownTool> = {
  nuvikwork_image_generate: { icon: Image, action: 'orderMedia', subject: ({ prompt }) => prompt },
  nuvikwork_video_generate: { icon: Film, action: 'orderMedia', subject: ({ prompt }) => prompt },
  nuvikwork_music_generate: { icon: Music, action: 'orderMedia', subject: ({ prompt }) => prompt },
  nuvikwork_media_task: { icon: Image, action: 'awaitMedia', subject: () => undefined },
  nuvikwork_media_router: { icon: Image, action: 'mediaModels', subject: () => undefined },
  [webSearchToolName]: { icon: Search, action: 'searchWeb', subject: ({ query }) => query },
  [kbSearchToolName]: {
    icon: BookMarked,
    action: 'searchKnowledgeBase',
    subject: ({ query }) => query,
  },
  [mediaReadToolName]: { icon: ScanEye, action: 'readMedia', subject: ({ prompt }) => prompt },
  [taskToolNames.start]: { icon: ListTodo, action: 'startTask', subject: ({ prompt }) => prompt },
  [taskToolNames.list]: { icon: ListTodo, action: 'checkTask', subject: nothing },
  [taskToolNames.get]: { icon: ListTodo, action: 'checkTask', subject: nothing },
  [taskToolNames.cancel]: { icon: ListTodo, action: 'stopTask', subject: nothing },
  [taskToolNames.send]: {
    icon: ListTodo,
    action: 'messageTask',
    subject: ({ message }) => message,
  },
  [taskToolNames.respond]: { icon: ListTodo, action: 'messageTask', subject: nothing },
  [skillManageToolName]: { icon: Sparkles, action: 'manageSkill', subject: ({ name }) => name },
  [widgetToolNames.guidelines]: { icon: ChartColumn, action: 'drawWidget', subject: nothing },
  [widgetToolNames.show]: {
    icon: ChartColumn,
    action: 'drawWidget',
    subject: ({ title }) => title,
  },
  [pageToolNames.publish]: { icon: Globe, action: 'publishPage', subject: ({ name }) => name },
  [pageToolNames.policy]: { icon: Globe, action: 'checkPublishing', subject: nothing },
  [pageToolNames.provisionDatabase]: { icon: Database, action: 'pageDatabase', subject: nothing },
  [pageToolNames.applyMigration]: { icon: Database, action: 'pageDatabase', subject: nothing },
  nuvikwork_mcp_tool_search: { icon: Plug, action: 'findTools', subject: ({ query }) => query },
  nuvikwork_artifact_show_link: { icon: Link, action: 'show', subject: ({ url }) => url },
  nuvikwork_history_read: { icon: History, action: 'readHistory', subject: ({ query }) => query },
  ...Object.fromEntries(memoryWriteToolNames.map((name) => [name, remember])),
  memory_search: { icon: Brain, action: 'searchMemory', subject: ({ query }) => query },
  memory_get: {
    icon: Brain,
    action: 'readMemory',
    subject: ({ path }) => (typeof path === 'string' && getMemoryDisplayNameFromPath(path)) || path,
  },
  [`${selfControlConnectorName}__${selfControlTools.query}`]: {
    icon: Settings2,
    action: 'readApp',
    subject: nothing,
  },
  [`${selfControlConnectorName}__${selfControlTools.action}`]: {
    icon: Settings2,
    action: ({ action }) => (action === 'open' ? 'showAppPage' : 'changeApp'),
    subject: nothing,
  },
  open_in_nuvikwork: { icon: ExternalLink, action: 'openOnScreen', subject: nothing },
};

/** Describes the steps of the built-in tools that search, read media and work with other tasks. */
export const agentToolSteps = Object.fromEntries(
  Object.entries(tools).map(([name, tool]) => [builtinToolPrefix + name, tool]),
);
