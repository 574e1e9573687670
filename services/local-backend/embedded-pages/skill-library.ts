import { translate } from '#shared/locale/translate.ts';
import { type Call, languageOf, type Reply, type Route } from '../core/call.ts';
import type { HubItem } from '../skill-hub/hub-catalog.ts';
import { libraryScript } from './library-script.ts';

const origin = 'https://skills.nuvikwork.test';
const policy = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'unsafe-inline'",
  'img-src data:',
  "frame-ancestors 'none'",
].join('; ');
const style = `
  :root { color-scheme: light dark; font: 15px/1.6 system-ui }
  body { max-width: 760px; margin: 0 auto; padding: 24px; background: Canvas; color: CanvasText }
  h1 { font-size: 22px } h2 { margin: 28px 0 4px; font-size: 16px }
  ul { margin: 0; padding: 0; list-style: none }
  li { display: flex; gap: 16px; align-items: center; justify-content: space-between;
    padding: 10px 0; border-top: 1px solid color-mix(in srgb, CanvasText 15%, Canvas) }
  p { margin: 0 } small { display: block; opacity: .7; font-size: 13px }
  button { flex: none; padding: 5px 12px; border: 1px solid color-mix(in srgb, CanvasText 30%, Canvas);
    border-radius: 8px; background: none; color: inherit; font: inherit }
`;

/**
 * A web application of an organisation in which its members see their skills, switch them on and off, and install the
 * recommended ones. It works only inside the desktop application.
 */
export class SkillLibrary {
  readonly #listOffers: () => readonly HubItem[];

  /** `listOffers` returns the skills of the market. */
  constructor({ listOffers }: { listOffers: () => readonly HubItem[] }) {
    this.#listOffers = listOffers;
  }

  get siteRoutes(): Route[] {
    const route = (path: string, handle: Route['handle']): Route => ({
      method: 'GET',
      path,
      origins: [origin],
      handle,
    });
    return [
      route('/', (call) => this.#renderPage(call)),
      route('/library.js', () => ({
        headers: { 'content-type': 'text/javascript', 'cache-control': 'no-store' },
        body: libraryScript,
      })),
    ];
  }

  #renderPage(call: Call): Reply {
    const language = languageOf(call).startsWith('zh') ? 'zh' : 'en';
    const t = (id: keyof typeof labels): string => translate(language, labels[id]);
    const texts = Object.fromEntries(
      Object.keys(labels).map((id) => [id, t(id as keyof typeof labels)]),
    );
    const offers = this.#listOffers().map(({ id, name, name_cn, description, description_cn }) => ({
      id,
      name: (language === 'zh' && name_cn) || name,
      description: (language === 'zh' && description_cn) || description,
    }));
    // "<" would let a text end the script element.
    const data = JSON.stringify({ language, offers, texts }).replaceAll('<', String.raw`\u003c`);
    const headers = {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': policy,
      'referrer-policy': 'no-referrer',
      'cache-control': 'no-store',
    };
    const body = `<!doctype html>
<html lang="${language}"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${t('title')}</title><style>${style}</style>
<h1>${t('title')}</h1><p id="status" role="status"></p>
<h2>${t('offered')}</h2><ul id="offered"></ul>
<h2>${t('installed')}</h2><ul id="installed"></ul>
<script type="application/json" id="data">${data}</script>
<script type="module" src="/library.js"></script></html>`;
    return { headers, body };
  }
}

const labels = {
  title: 'skillLibrary.title',
  offered: 'skillLibrary.offered',
  installed: 'skillLibrary.installed',
  install: 'skillLibrary.install',
  enable: 'skillLibrary.enable',
  disable: 'skillLibrary.disable',
  complete: 'skillLibrary.complete',
  outside: 'skillLibrary.outside',
  declined: 'skillLibrary.declined',
} as const;
