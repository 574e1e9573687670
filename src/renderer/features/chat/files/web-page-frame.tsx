import { t } from '#renderer/platform/locale/t.ts';

/** Beside what the frame forbids by itself: nothing is loaded, so nobody learns that it is looked at. */
const policy =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; form-action 'none'";

/** A web page as it looks at first, without its scripts. */
export function WebPageFrame({ name, source }: { name: string; source: string }) {
  const rule = `<meta http-equiv="Content-Security-Policy" content="${policy}">`;
  return (
    <>
      <iframe
        title={name}
        sandbox=""
        // After the document type, or the page would be drawn by the rules of long ago.
        srcDoc={source.replace(/^\s*(?:<!doctype[^>]*>)?/i, (start) => start + rule)}
        className="h-[60vh] w-full rounded-control border border-line"
      />
      <p className="mt-2 text-small text-muted">{t('chat.previewStatic')}</p>
    </>
  );
}
