import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';

/** The name of a command, which also knows what the command is called with. */
export type Command<Args extends unknown[] = []> = string & { readonly args?: Args };

/** What the parts of a window ask of each other. */
export const RENDERER_COMMANDS = {
  /** With a text in the composer; mentions stand in it as their tokens. */
  TASK_NEW: 'task.new' as Command<[text?: string]>,
  SEARCH_OPEN: 'search.open' as Command,
  SIDEBAR_TOGGLE: 'sidebar.toggle' as Command,
  /** At the page with this id, or at the first one. */
  SETTINGS_OPEN: 'settings.open' as Command<[page?: string]>,
  /** The tasks that somebody has put away, or wants to be rid of. */
  ARCHIVE_OPEN: 'archive.open' as Command,
  TRASH_OPEN: 'trash.open' as Command,
  /** Opens the project dialog: for this project, or for a new one. */
  PROJECT_EDIT: 'project.edit' as Command<[project?: SidebarProject]>,
  /** Takes the user to where a model is connected. */
  MODEL_ADD: 'model.add' as Command,
  FEEDBACK_OPEN: 'feedback.open' as Command<[options: { source: string }]>,
};

export interface CommandPresentation {
  title: LabelKey;
  /** "mod+shift+k"; `mod` is the command key on a Mac and the control key elsewhere. */
  shortcut?: string;
}

interface Registration {
  run: (...args: never) => unknown;
  presentation?: CommandPresentation;
}

export class CommandRegistry {
  readonly #registrations = new Map<string, Registration>();

  /** The latest registration counts, until it is disposed. */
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

  /** Those that people see, for menus and for the list of shortcuts. */
  list(): { command: string; presentation: CommandPresentation }[] {
    return Array.from(this.#registrations).flatMap(([command, { presentation }]) =>
      presentation ? [{ command, presentation }] : [],
    );
  }

  shortcutOf(command: string): string | undefined {
    return this.#registrations.get(command)?.presentation?.shortcut;
  }
}

export const commandRegistry = new CommandRegistry();
