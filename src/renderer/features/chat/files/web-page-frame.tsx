import { t } from '#renderer/platform/locale/t.ts';

/** Blocks all network requests, in addition to the frame's sandbox, so that the page cannot track its reader. */
const policy =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; form-action 'none'";

/** Shows an HTML file without running its scripts. */
export function WebPageFrame({ name, source }: { name: string; source: string }) {
  const rule = `<meta http-equiv="Content-Security-Policy" content="${policy}">`;
  return (
    <>
      <iframe
        title={name}
        sandbox=""
        // The policy goes after the doctype; before it, the page would render in quirks mode.
        srcDoc={source.replace(/^\s*(?:<!doctype[^>]*>)?/i, (start) => start + rule)}
        className="h-[60vh] w-full rounded-control border border-line"
      />
      <p className="mt-2 text-small text-muted">{t('chat.previewStatic')}</p>
    </>
  );
}
