import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';

/** A command id that carries the types of its arguments. */
export type Command<Args extends unknown[] = []> = string & { readonly args?: Args };

/** The commands through which features call each other. */
export const RENDERER_COMMANDS = {
  /** Opens a new task, optionally with text in the composer. Mentions are written as tokens. */
  TASK_NEW: 'task.new' as Command<[text?: string]>,
  /** Starts a task with a message that the user has written elsewhere. Mentions are written as tokens. */
  TASK_START: 'task.start' as Command<[text: string]>,
  SEARCH_OPEN: 'search.open' as Command,
  SIDEBAR_TOGGLE: 'sidebar.toggle' as Command,
  /** Shows or hides the panel beside the open conversation. */
  PANEL_TOGGLE: 'panel.toggle' as Command,
  /** Opens a web site beside the open conversation. */
  SITE_OPEN: 'site.open' as Command<[url: string]>,
  /** Closes the active tab of the panel, or the window if the panel is closed. */
  TAB_CLOSE: 'tab.close' as Command,
  /** Shows the message box. Whatever has written there leaves the focus where the user may be typing. */
  COMPOSER_SHOW: 'composer.show' as Command,
  /** Shows the message box, and moves the focus there. */
  COMPOSER_FOCUS: 'composer.focus' as Command,
  /** Finds text in the open conversation. */
  CONVERSATION_FIND: 'conversation.find' as Command,
  /** Reloads the application's view that the user sees. */
  VIEW_RELOAD: 'view.reload' as Command,
  /** Opens the settings at the given page, or at the first one. */
  SETTINGS_OPEN: 'settings.open' as Command<[page?: string]>,
  /** Opens the dialog that changes the user's display name. */
  ACCOUNT_RENAME: 'account.rename' as Command,
  /** Saves the open task as a document. */
  TASK_EXPORT: 'task.export' as Command,
  /** These open the archived and the trashed tasks. */
  ARCHIVE_OPEN: 'archive.open' as Command,
  TRASH_OPEN: 'trash.open' as Command,
  /** Opens the project dialog: for this project, or for a new one. */
  PROJECT_EDIT: 'project.edit' as Command<
    [project?: SidebarProject, onCreated?: (projectId: string) => void]
  >,
  /** Opens the dialog that adds a model. The callback gets the new model's key. */
  MODEL_ADD: 'model.add' as Command<[onSaved?: (modelKey: string) => void]>,
  /** Opens the set-up of the model on this device. */
  LOCAL_INFERENCE_SETUP_OPEN: 'local-inference.setup.open' as Command,
  /** Leads to the phone or, without it, to the chat apps. `isCurrent` cancels what is no longer wanted. */
  OPEN_REMOTE_CONTROL: 'remote-control.open' as Command<[isCurrent?: () => boolean]>,
  /** Opens the page on which a phone is connected. */
  MOBILE_REMOTE_OPEN: 'mobile-remote.open' as Command<[isCurrent?: () => boolean]>,
  /** Opens the feedback dialog: with its first view, the form for a problem, a text to begin with, or what was sent before. */
  FEEDBACK_OPEN: 'feedback.open' as Command<
    [
      options?: {
        source?: string;
        isProblem?: boolean;
        prefillContent?: string;
        showHistory?: boolean;
      },
    ]
  >,
};

export interface CommandPresentation {
  title: LabelKey;
  /** A shortcut such as "mod+shift+k". `mod` is Command on macOS and Control elsewhere. */
  shortcut?: string;
  /** Further words by which the search finds the command, separated by spaces. */
  keywords?: LabelKey;
}

interface Registration {
  run: (...args: never) => unknown;
  presentation?: CommandPresentation;
}

export class CommandRegistry {
  readonly #registrations = new Map<string, Registration>();

  /** Registers a handler. The latest registration wins until it is disposed. */
  register<Args extends unknown[]>(
    command: Command<Args>,
    run: (...args: NoInfer<Args>) => unknown,
    presentation?: CommandPresentation,
  ): Dispose {
    const registration = { run, presentation };
    this.#registrations.set(command, registration);
    return () => {
      if (this.#registrations.get(command) === registration) this.#registrations.delete(command);
    };
  }

  async execute<Args extends unknown[]>(command: Command<Args>, ...args: Args): Promise<void> {
    const registration = this.#registrations.get(command);
    if (!registration) {
      throw new CodedError('COMMAND_UNKNOWN', { details: { kind: 'command', command } });
    }
    await registration.run(...(args as never));
  }

  has(command: string): boolean {
    return this.#registrations.has(command);
  }

  /** Returns the commands that have a title, for menus and the list of shortcuts. */
  list(): { command: string; presentation: CommandPresentation }[] {
    return Array.from(this.#registrations).flatMap(([command, { presentation }]) =>
      presentation ? [{ command, presentation }] : [],
    );
  }

  /** Returns the built-in shortcut. `hotkeysOf` applies the user's changes. */
  defaultShortcutOf(command: string): string | undefined {
    return this.#registrations.get(command)?.presentation?.shortcut;
  }
}

export const commandRegistry = new CommandRegistry();
