import type { LabelKey } from '../locale/page-texts.ts';

export interface ShortcutDefinition {
  /** The id of the command, or of the place where the keys work. */
  id: string;
  category: 'general' | 'workspaces' | 'agents';
  /** Set if the keys work only there. Commands work anywhere. */
  place?: 'composer' | 'request' | 'task-list';
  title: LabelKey;
  /** The default keys. `mod` is Command on macOS and Control elsewhere. */
  keys: readonly string[];
}

/** The shortcuts that the application starts with. The user can change those of commands. */
export const shortcutDefinitions: readonly ShortcutDefinition[] = [
  { id: 'search.open', category: 'general', title: 'search.open', keys: ['mod+k'] },
  { id: 'settings.open', category: 'general', title: 'settings.title', keys: ['mod+,'] },
  { id: 'sidebar.toggle', category: 'general', title: 'workbench.toggleSidebar', keys: ['mod+b'] },
  { id: 'task.new', category: 'workspaces', title: 'workbench.newTask', keys: ['mod+n'] },
  { id: 'tab.close', category: 'workspaces', title: 'panel.closeTab', keys: ['mod+w'] },
  {
    id: 'tasks.move',
    category: 'workspaces',
    place: 'task-list',
    title: 'settings.keyboard.move',
    keys: ['arrowup', 'arrowdown'],
  },
  {
    id: 'tasks.open',
    category: 'workspaces',
    place: 'task-list',
    title: 'settings.keyboard.open',
    keys: ['enter'],
  },
  {
    id: 'tasks.rename',
    category: 'workspaces',
    place: 'task-list',
    title: 'settings.keyboard.rename',
    keys: ['F2'],
  },
  {
    id: 'tasks.reorder',
    category: 'workspaces',
    place: 'task-list',
    title: 'settings.keyboard.reorder',
    keys: ['alt+arrowup', 'alt+arrowdown'],
  },
  {
    id: 'tasks.delete',
    category: 'workspaces',
    place: 'task-list',
    title: 'settings.keyboard.delete',
    keys: ['delete'],
  },
  {
    id: 'message.send',
    category: 'agents',
    place: 'composer',
    title: 'settings.keyboard.send',
    keys: ['enter'],
  },
  {
    id: 'message.newLine',
    category: 'agents',
    place: 'composer',
    title: 'settings.keyboard.newLine',
    keys: ['shift+enter'],
  },
  {
    id: 'agent.stop',
    category: 'agents',
    place: 'composer',
    title: 'composer.stop',
    keys: ['escape'],
  },
  {
    id: 'conversation.read',
    category: 'agents',
    place: 'composer',
    title: 'settings.keyboard.read',
    keys: ['pageup', 'pagedown'],
  },
  {
    id: 'request.approve',
    category: 'agents',
    place: 'request',
    title: 'interaction.approve',
    keys: ['mod+enter'],
  },
  {
    id: 'request.deny',
    category: 'agents',
    place: 'request',
    title: 'interaction.deny',
    keys: ['escape'],
  },
];
