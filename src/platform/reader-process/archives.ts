import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError, errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { type FileSource, getReaderPool } from './reader-pool.ts';
import type { ArchiveEntry, ArchiveFormat } from './requests.ts';
