import { createHash } from 'node:crypto';
import { describeAuthFailure } from '#shared/auth-failure.ts';
import { errorCode } from '#shared/errors.ts';
import { createTranslator, translate } from '#shared/locale/translate.ts';

const closeScript = 'window.close()';

/** Returns the content security policy of the result page, which allows its style and its one script. */
export function resultPagePolicy(): string {
  const hash = createHash('sha256').update(closeScript).digest('base64');
  return `default-src 'none'; style-src 'unsafe-inline'; script-src 'sha256-${hash}'`;
}

/**
 * Renders the page that ends a sign-in. It closes itself, because the application shows the outcome too. The
 * text is for browsers that do not let it.
 */
export function renderResultPage(language: string, failure?: { error: unknown }): string {
  const title = translate(language, failure ? 'auth.failed.title' : 'auth.done.title');
  const text = failure
    ? describeAuthFailure(createTranslator(language), errorCode(failure.error))
    : translate(language, 'auth.done.text');
  return `<!doctype html>
<html lang="${language.startsWith('zh') ? 'zh-CN' : 'en'}">
  <meta charset="utf-8" />
  <meta name="viewport" content="width=device-width, initial-scale=1" />
  <title>${title}</title>
  <style>${style}</style>
  <main>
    <h1>${title}</h1>
    <p>${text}</p>
  </main>
  <script>${closeScript}</script>
</html>`;
}

const style = `
  :root { color-scheme: light dark; background: light-dark(#f6f5f2, #191918); color: light-dark(#22211f, #ededea); }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; font: 15px/1.5 system-ui, 'PingFang SC', 'Microsoft YaHei', 'Noto Sans CJK SC', sans-serif; }
  main { max-width: 380px; padding: 24px; text-align: center; }
  h1 { margin: 0 0 8px; font-size: 21px; font-weight: 600; }
  p { margin: 0; color: light-dark(#6d6a64, #a3a09a); }
`;
