import type { LucideIcon } from 'lucide-react';
import type { ComponentType } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import type { TextKey } from '#shared/locale/translate.ts';
import type { MainView, MainViewType } from './navigation.ts';

/** Places of the main window that features fill, in the order in which they are registered. */
export type SlotName =
  /** Entries at the top of the sidebar. */
  | 'sidebar-actions'
  /** What the sidebar is for; fills the room that is left. */
  | 'sidebar'
  | 'sidebar-footer'
  /** Drawn once, over everything. */
  | 'global-dialogs';

export interface SettingsPage {
  id: string;
  title: TextKey;
  icon: LucideIcon;
  /** `lazy(() => import(...))`: settings load when somebody opens them. */
  component: ComponentType;
}

/** All that a feature adds to the main window. */
export interface WorkbenchContribution {
  id: `workbench.contrib.${string}`;
  /** Called once when the window starts; the place to register commands. */
  activate?: () => Dispose;
  render?: { readonly [Slot in SlotName]?: ComponentType };
  /** Load them with `lazy` too, except what the window opens with. */
  views?: { readonly [Type in MainViewType]?: ComponentType<{ view: MainView<Type> }> };
  settingsPages?: readonly SettingsPage[];
}

export class ContributionRegistry {
  readonly #contributions = new Map<string, WorkbenchContribution>();

  register(contribution: WorkbenchContribution): Dispose {
    this.#contributions.set(contribution.id, contribution);
    const deactivate = contribution.activate?.();
    return () => {
      this.#contributions.delete(contribution.id);
      deactivate?.();
    };
  }

  slot(name: SlotName): { id: string; component: ComponentType }[] {
    return Array.from(this.#contributions.values()).flatMap(({ id, render }) => {
      const component = render?.[name];
      return component ? [{ id, component }] : [];
    });
  }

  view(type: string): { component: ComponentType<{ view: MainView }> } | undefined {
    for (const { views } of this.#contributions.values()) {
      const component = views?.[type as MainViewType];
      if (component) return { component: component as ComponentType<{ view: MainView }> };
    }
    return undefined;
  }

  get settingsPages(): SettingsPage[] {
    return Array.from(this.#contributions.values()).flatMap((each) => each.settingsPages ?? []);
  }
}

export const contributionRegistry = new ContributionRegistry();
