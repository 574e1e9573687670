import { ReferenceKitDataError } from '../errors.ts';
import type { ReferenceKitMarketResource } from '../types.ts';
import type { ReferenceKitMarketDetail } from '../views.ts';

interface DownloadedResource {
  /** The address that it came from. */
  origin: string;
  path: string | null;
  downloaded: boolean;
  coverPath: string | null;
}

/** Returns the entries of a market kit's files for its document. Throws "invalidResponse" if one was not dealt with. */
export function marketDocumentResources({
  detail,
  resources,
}: {
  detail: Pick<ReferenceKitMarketDetail, 'resources'>;
  resources: readonly DownloadedResource[];
}): ReferenceKitMarketResource[] {
  return detail.resources.map((file) => {
    const found = resources.find(({ origin }) => origin === file.url);
    if (!found) throw new ReferenceKitDataError('invalidResponse');
    return {
      path: found.path,
      downloaded: found.downloaded,
      file_name: file.fileName,
      file_type: file.fileType,
      file_size: file.fileSize,
      duration: file.duration,
      cover_path: found.coverPath,
      cover_origin: file.coverUrl,
      origin: found.origin,
    };
  });
}
