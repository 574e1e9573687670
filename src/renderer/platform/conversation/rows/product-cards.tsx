import { useQuery } from '@tanstack/react-query';
import { Download, Ellipsis, Globe } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { FileIcon } from '#renderer/platform/design/file-icon.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { localFileAddress } from '#renderer/platform/desktop/local-file.ts';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { FileMenu } from '#renderer/platform/viewers/file-menu.tsx';
import { FileThumbnail } from '#renderer/platform/viewers/file-thumbnail.tsx';
import type { AnswerTarget } from '#renderer/platform/workbench/feedback-targets.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';
import { folderName, folderOf } from '../files/task-paths.ts';
import { listProducts, type Product } from './products.ts';
import { useFeedbackTarget } from './use-feedback-target.ts';

const shownAtOnce = 12;

interface ProductCardsProps {
  sources: readonly MessagePart[];
  /** The answer. */
  message: ShownMessage;
}

/** Shows a card for each file or link that an answer produced. */
export function ProductCards({ sources, message }: ProductCardsProps) {
  const { target, scene } = useFeedbackTarget(message);
  const [isAllShown, setIsAllShown] = useState(false);
  const products = listProducts(sources);
  const shown = isAllShown ? products : products.slice(0, shownAtOnce);
  // The buttons below the answer are enough for a single product.
  const answer = scene === 'RESULT' && products.length > 1 ? target : undefined;
  return (
    <div className="@container my-2">
      <ul
        aria-label={t('chat.files')}
        className="grid grid-cols-1 items-start gap-2 @lg:grid-cols-2"
      >
        {shown.map((product) => (
          <li key={product.path ?? product.url}>
            <ProductCard product={product} answer={answer} />
          </li>
        ))}
      </ul>
      {shown.length < products.length && (
        <Button kind="quiet" className="mt-1" onClick={() => setIsAllShown(true)}>
          {t('chat.showAllFiles', { count: products.length })}
        </Button>
      )}
    </div>
  );
}

interface ProductCardProps {
  product: Product;
  /** Set if the user can give feedback on the product. */
  answer?: AnswerTarget;
}

function ProductCard({ product, answer }: ProductCardProps) {
  const { name, path, url } = product;
  const { chat, subChat, source, showFile } = useConversationContext();
  const file = path && source.isLocal ? { subChatId: subChat.id, path } : undefined;
  const isGone = useIsGone(file);
  const open = (): void => {
    if (file) showFile(file.path, name);
    else if (path) void source.openFile?.(path);
    else if (url) void openExternal(url);
  };
  return (
    <div className="group relative rounded-card border border-line bg-raised transition-colors hover:border-line-strong">
      {file && !isGone && <FilePreview file={file} />}
      <div className="flex h-16 items-center gap-3 pr-2 pl-2">
        <span
          className={classNames(
            'flex h-12 w-14 shrink-0 items-center justify-center overflow-hidden rounded-control border border-line bg-sunken',
            isGone ? 'text-faint' : 'text-muted',
          )}
        >
          {file ? (
            <FileThumbnail file={file} />
          ) : path ? (
            <FileIcon name={name} />
          ) : (
            <Globe size={16} aria-hidden />
          )}
        </span>
        <span className="min-w-0 flex-1">
          <span className={classNames('block truncate font-medium', isGone && 'text-muted')}>
            {escapeHidden(name)}
          </span>
          <span className="block truncate text-small text-muted">
            {isGone ? t('chat.fileGone') : path ? folderName(folderOf(path), chat) : url}
          </span>
        </span>
        {(file ?? url ?? (path && source.openFile)) && (
          <button
            type="button"
            aria-label={t('chat.showFile', { name })}
            title={path ?? url}
            className="absolute inset-0 rounded-card"
            onClick={open}
          />
        )}
        {answer && (path ?? url) && (
          <span className="relative hidden group-focus-within:flex group-hover:flex has-aria-expanded:flex has-aria-pressed:flex">
            <Slot
              name="product-actions"
              answer={answer}
              artifact={(path ?? url)!}
              artifactName={name}
            />
          </span>
        )}
        {!file && path && source.saveFile && (
          <IconButton
            icon={Download}
            label={t('backgroundTasks.files.save', { name })}
            className="relative"
            onClick={() => void source.saveFile?.(path)}
          />
        )}
        {file && (
          <FileMenu chatId={chat.id} file={file}>
            <IconButton
              icon={Ellipsis}
              label={t('chat.fileActions', { name })}
              className="relative"
            />
          </FileMenu>
        )}
      </div>
    </div>
  );
}

/** Shows the file if it is a picture. */
function FilePreview({ file: { path, subChatId } }: { file: ConversationFile }) {
  const [isBroken, setIsBroken] = useState(false);
  if (isBroken || !/\.(?:png|jpe?g|gif|webp|svg)$/i.test(path)) return null;
  return (
    <Picture
      src={localFileAddress(path, subChatId)}
      alt=""
      className="h-56 w-full rounded-t-card border-b border-line bg-sunken object-contain"
      onError={() => setIsBroken(true)}
    />
  );
}

/** Returns true if the file has been moved or deleted since. */
function useIsGone(file: ConversationFile | undefined): boolean {
  const { subChatId = '', path = '' } = file ?? {};
  const { error } = useQuery({
    ...useRpc().files.loadPreview.queryOptions({ subChatId, path, view: 'card' }),
    enabled: file !== undefined,
  });
  return readFailureCode(error) === 'FILE_NOT_FOUND';
}
