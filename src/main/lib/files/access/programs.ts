import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import path from 'node:path';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';

/** macOS runs these folders. */
const bundles = /^\.(?:app|action|bundle|plugin|prefpane|qlgenerator|saver|scptd|workflow)$/i;

const documents = new Set(
  [
    'doc docx docm dot dotx odt ott rtf pages wps xls xlsx xlsm xlsb xlt xltx ods ots numbers',
    'ppt pptx pptm pps ppsx pot potx odp otp key odg vsd vsdx mpp pub one xmind drawio',
    'pdf epub mobi azw3 djvu xps oxps txt text md markdown log csv tsv json geojson xml yaml yml toml ini',
    'tex bib srt vtt html htm xhtml css ics vcf eml msg gpx kml kmz',
    'ai indd idml sketch fig xd blend skp zip 7z rar tar gz tgz bz2 xz',
  ].flatMap((line) => line.split(' ')),
);
const media = /^(?:audio|font|image|model|video)\//;

/**
 * Returns whether opening the file might run code, which an agent may have written. Systems run far more kinds of files
 * than anybody could list, so that every file counts that is not a known document.
 */
export async function isProgram(file: string): Promise<boolean> {
  const extension = path.extname(file);
  if (documents.has(extension.slice(1).toLowerCase())) return false;
  if (media.test(lookupMimeType(file) ?? '')) return false;
  if ((await stat(file)).isDirectory()) return bundles.test(extension);
  if (extension !== '') return true;
  return access(file, constants.X_OK).then(
    () => true,
    () => false,
  );
}
