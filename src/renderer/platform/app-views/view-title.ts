import * as z from 'zod/mini';
import type { PanelTab } from '../workbench/panel/panel-types.ts';

const maxTitleLength = 256;
const maxIcons = 16;
const maxIconLength = 131_072;
const iconTypes = /^data:image\/(png|jpeg|gif|webp|x-icon|svg\+xml)[;,]/i;
// eslint-disable-next-line no-control-regex
const controlCharacters = /[\u0000-\u001f\u007f]/g;

/** The title and the icons of a view's document. */
export const documentPresentationSchema = z.object({
  title: z.string(),
  icons: z.array(z.object({ src: z.string(), theme: z.optional(z.string()) })),
});

type DocumentPresentation = z.infer<typeof documentPresentationSchema>;

interface ViewTitle {
  readonly title?: string;
  readonly faviconUrl?: string;
}

interface IconRules {
  /** The origin of the view, which may be of the scheme "nkapp". */
  readonly appOrigin: string;
  readonly theme: string;
  readonly allowedOrigins?: readonly string[];
}

export function deriveDocumentPresentation(
  { title, icons }: DocumentPresentation,
  { appOrigin, theme, allowedOrigins = [] }: IconRules,
): { title: string; faviconUrl?: string } {
  const considered = icons.slice(0, maxIcons);
  const candidates = [
    ...considered.filter((icon) => icon.theme === theme),
    ...considered.filter((icon) => icon.theme === undefined),
  ];
  const origins = [appOrigin, ...allowedOrigins];
  const icon = candidates.find(({ src }) => isIconAddress(src, origins));
  return {
    title: title.replaceAll(controlCharacters, '').trim().slice(0, maxTitleLength),
    ...(icon && { faviconUrl: icon.src }),
  };
}

function isIconAddress(src: string, [appOrigin, ...others]: readonly string[]): boolean {
  const url = src.length <= maxIconLength ? URL.parse(src) : null;
  if (!url || url.username || url.password) return false;
  switch (url.protocol) {
    case 'https:':
      return true;
    case 'data:':
      return iconTypes.test(src);
    case 'http:':
      return url.origin === appOrigin || others.includes(url.origin);
    case 'nkapp:':
      // Browsers give such addresses no origin.
      return `nkapp://${url.host}` === appOrigin;
    default:
      return false;
  }
}

/** Returns the icon of a tab. An address could lead this page to the servers of the user's machine. */
export function iconOfViewTab({ data }: PanelTab): string | undefined {
  const icon = data?.faviconUrl;
  return typeof icon === 'string' && iconTypes.test(icon) ? icon : undefined;
}

/** Reads and changes the tabs of one task, whether the panel is open or not. */
export interface TitledPanel {
  readonly find: (tab: PanelTab) => PanelTab | undefined;
  readonly put: (tab: PanelTab) => void;
}

interface TitleBinding {
  readonly publish: (presentation: ViewTitle) => void;
  /** Gives the tab its own title back, unless somebody else has changed it. */
  readonly dispose: (restore?: boolean) => void;
}

const bindings = new Map<string, TitleBinding>();

/** Shows the title and the icon of a view's document in its tab. A later binding for the same tab ends this one. */
export function bindViewTitle(
  panel: TitledPanel,
  target: { readonly layoutScopeId: string; readonly tab: PanelTab },
  initial?: ViewTitle,
): TitleBinding {
  const { kind, id } = target.tab;
  const key = JSON.stringify([target.layoutScopeId, kind, id]);
  bindings.get(key)?.dispose();
  const before = panel.find(target.tab);
  const base = {
    title: initial?.title ?? before?.title,
    faviconUrl: initial ? initial.faviconUrl : before?.data?.faviconUrl,
  };
  let published: typeof base | undefined;
  const show = (tab: PanelTab, { title, faviconUrl }: typeof base): void =>
    panel.put({ ...tab, title, data: { ...tab.data, faviconUrl } });

  const binding: TitleBinding = {
    publish({ title, faviconUrl }) {
      const tab = bindings.get(key) === binding ? panel.find(target.tab) : undefined;
      if (!tab) return;
      published = { title: title || base.title, faviconUrl: faviconUrl ?? base.faviconUrl };
      show(tab, published);
    },
    dispose(restore = true) {
      if (bindings.get(key) !== binding) return;
      bindings.delete(key);
      const tab = restore && published ? panel.find(target.tab) : undefined;
      const isUnchanged =
        tab?.title === published?.title && tab?.data?.faviconUrl === published?.faviconUrl;
      if (tab && isUnchanged) show(tab, base);
    },
  };
  bindings.set(key, binding);
  return binding;
}
