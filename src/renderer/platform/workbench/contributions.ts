import type { LucideIcon } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import type { FeatureFlag, FeatureFlags } from '#shared/feature-flags.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { LazyView } from '../design/lazy-view.tsx';
import type { FileViewer, ViewerAction } from './viewer-types.ts';
import type { ComposerSection } from './composer-sections.ts';
import type { AnswerTarget, FeedbackScene } from './feedback-targets.ts';
import type { ApprovalCardProps } from './interaction-card.tsx';
import type { MainView, MainViewType } from './navigation.ts';
import type { PanelTabType } from './panel/panel-types.ts';

/** The places of the main window that features fill, and the props that each passes to its components. */
export interface SlotProps {
  /** Beside the product's name. What comes and goes there moves nothing else. */
  'sidebar-header': object;
  /** Buttons at the top of the sidebar. A link to a main view is a `SidebarEntry` instead. */
  'sidebar-actions': object;
  /** The body of the sidebar, which takes the remaining height. */
  sidebar: object;
  'sidebar-footer': object;
  /** The header of an open task. `children` are the buttons at its right end. */
  'task-header': { chat: ChatRecord; children?: ReactNode };
  /** Shows how an example was made, in place of its conversation. */
  'task-replay': { chat: ChatRecord; subChat: SubChatRecord };
  /** Quiet offers and notices that concern one conversation. */
  'above-composer': { subChatId: string };
  /** Quiet announcements above the message box of a new task. */
  'home-notices': object;
  /** Announcements at the top of the page of the plugins or connectors. */
  'extension-page-banner': { page: 'plugins' | 'connectors' };
  /** Menus below the message box of a new task, which keep their choice in its draft. */
  'new-task-menus': object;
  /** Menus in the message box of an open task. */
  'task-menus': { chatId: string };
  /** These show the workbenches on the page of the applications. `searchField` belongs above the list. */
  'workbench-intro': object;
  'workbench-list': { search: string; searchField: ReactNode };
  /** The connectors that can be added, for a dialog of another feature. */
  'connector-market': object;
  /** Buttons below an answer that has ended. */
  'answer-actions': { answer: AnswerTarget; scene: FeedbackScene; isLast: boolean };
  /** Buttons on the card of a file or link that an answer has made. `artifact` is its path or address. */
  'product-actions': { answer: AnswerTarget; artifact: string; artifactName: string };
  /** Rendered once, above everything else. */
  'global-dialogs': object;
  /** Quiet buttons below the sign-in screen, where there is no session yet. */
  'sign-in': object;
}

export type SlotName = keyof SlotProps;

/** A link in the sidebar to a main view. It is highlighted while a view of that type is shown. */
export interface SidebarEntry {
  view: MainView;
  /** The name under which the profile orders or hides the entry. It defaults to the view's type. */
  profileId?: string;
  title: LabelKey;
  icon: LucideIcon;
  /** Further views that belong to the entry, which is highlighted during them. */
  relatedViews?: readonly MainViewType[];
  /** Shown at the right end, for example a count of unread results. */
  badge?: ComponentType;
  /** Lists the entry only in the search, because another entry leads to its view. It is hidden together with that one. */
  isPart?: boolean;
  /** Keeps the entry in the "More" menu, unless the profile gives it a place. */
  isSecondary?: boolean;
  /** Hides the entry while this feature flag is off. */
  flag?: keyof FeatureFlags | FeatureFlag;
  /** The only app mode that has the entry. */
  appModeId?: string;
}

/** The groups of the settings navigation, from top to bottom. */
export const settingsGroups = ['personal', 'agent', 'extensions', 'system', 'advanced'] as const;

export interface SettingsPage {
  id: string;
  group: (typeof settingsGroups)[number];
  title: LabelKey;
  icon: LucideIcon;
  /** Use `lazyWithTexts(() => import(...))`, so that the page loads when it is opened. */
  component: ComponentType;
  /** The titles of settings on the page, by which the search finds them. */
  settings?: readonly LabelKey[];
  /** Further words that users may search for, by the title of the page or of one of its settings. */
  keywords?: Partial<Record<LabelKey, LabelKey>>;
  /** Hides the page until a feature contributes a section to it. */
  needsSections?: boolean;
  /** Hides the page while this feature flag is off. */
  flag?: FeatureFlag;
}

/** Settings that a feature appends to the page of another feature. */
export interface SettingsSection {
  id: string;
  /** The id of the `SettingsPage`. */
  page: string;
  settings?: readonly LabelKey[];
  component: ComponentType;
}

/** Connectors that come with the application, listed below the user's own. */
interface ConnectorSection {
  id: string;
  /** The ids of these connectors, which the general lists leave out. */
  connectorIds: readonly string[];
  component: ComponentType;
}

/** The page of one such connector. Open it with `{ type: 'connectors', detail: id }`. */
interface ConnectorPage {
  id: string;
  component: ComponentType<{ onBack: () => void }>;
  /** Offers the page in the market, unless it returns nothing. It is a React hook. */
  useMarketEntry?: () => ConnectorMarketEntry | undefined;
}

export interface ConnectorMarketEntry {
  title: string;
  text: string;
  /** Further words by which a search finds it, separated by spaces. */
  keywords: string;
}

/** A card that replaces the ordinary approval for a tool's own confirmation. */
interface ConfirmationCard {
  /** The `presentation` in the confirmation's payload. */
  presentation: string;
  component: ComponentType<ApprovalCardProps>;
}

/** The contributions that are lists. Their items appear in the order of registration. */
interface ContributedLists {
  sidebarEntries: SidebarEntry;
  settingsPages: SettingsPage;
  settingsSections: SettingsSection;
  composerSections: ComposerSection;
  connectorSections: ConnectorSection;
  connectorPages: ConnectorPage;
  confirmationCards: ConfirmationCard;
  panelTabs: PanelTabType;
  fileViewers: FileViewer;
  viewerActions: ViewerAction;
}

type Lists = { readonly [Name in keyof ContributedLists]?: readonly ContributedLists[Name][] };

/** Everything that a feature adds to the main window. */
export interface WorkbenchContribution extends Lists {
  id: `workbench.contrib.${string}`;
  /** Called once when the window starts. Register commands here. */
  activate?: () => Dispose;
  render?: { readonly [Slot in SlotName]?: ComponentType<SlotProps[Slot]> };
  /** Use `lazyWithTexts` for every view except the one that the window opens with. */
  views?: { readonly [Type in MainViewType]?: ComponentType<{ view: MainView<Type> }> };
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

  slot<Name extends SlotName>(
    name: Name,
  ): { id: string; component: ComponentType<SlotProps[Name]> }[] {
    return Array.from(this.#contributions.values()).flatMap(({ id, render }) => {
      const component: ComponentType<SlotProps[Name]> | undefined = render?.[name];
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

  /** Loads a view, so that showing it takes no time in which typed characters would be lost. */
  async preloadView(type: MainViewType): Promise<void> {
    const component = this.view(type)?.component;
    if (component && 'preload' in component) {
      await (component as LazyView<{ view: MainView }>).preload();
    }
  }

  /** Returns the items that all features have contributed to one list. */
  list<Name extends keyof ContributedLists>(name: Name): ContributedLists[Name][] {
    return Array.from(this.#contributions.values()).flatMap((lists: Lists) => lists[name] ?? []);
  }

  /** The settings pages, ordered by group. */
  get settingsPages(): SettingsPage[] {
    const filled = new Set(this.list('settingsSections').map(({ page }) => page));
    const pages = this.list('settingsPages').filter(
      (page) => !page.needsSections || filled.has(page.id),
    );
    return settingsGroups.flatMap((group) => pages.filter((page) => page.group === group));
  }
}

export const contributionRegistry = new ContributionRegistry();
