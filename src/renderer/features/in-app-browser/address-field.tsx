import { type RefObject, useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { controlFrame } from '#renderer/platform/design/field.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { normalizeInAppBrowserUrl } from '#shared/in-app-browser/browser-url.ts';
import { completeTypedAddress } from './typed-address.ts';

interface AddressFieldProps {
  address: string;
  field: RefObject<HTMLInputElement | null>;
  isFocused: boolean;
  onNavigate: (url: string) => void;
}

/** Shows the page's address, which the user can replace. */
export function AddressField({ address, field, isFocused, onNavigate }: AddressFieldProps) {
  const [typed, setTyped] = useState<string>();
  const [isInvalid, setIsInvalid] = useState(false);
  const edit = (text: string | undefined): void => {
    setTyped(text);
    setIsInvalid(false);
  };
  const submit = (): void => {
    const url = normalizeInAppBrowserUrl(completeTypedAddress(typed ?? address));
    setIsInvalid(url === undefined);
    if (url === undefined) return;
    edit(undefined);
    field.current?.blur();
    onNavigate(url);
  };
  return (
    <form
      className="relative min-w-0 flex-1"
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      <input
        ref={field}
        // A new tab waits for its address.
        autoFocus={isFocused}
        type="text"
        inputMode="url"
        aria-label={t('browser.address')}
        aria-invalid={isInvalid || undefined}
        aria-describedby={isInvalid ? 'browser-address-error' : undefined}
        placeholder={t('browser.address')}
        spellCheck={false}
        autoComplete="off"
        className={classNames(controlFrame, 'h-8 text-ellipsis')}
        value={typed ?? address}
        onChange={(event) => edit(event.target.value)}
        onFocus={({ target }) => (typed === undefined || isInvalid) && target.select()}
        onBlur={({ target }) => {
          // The field stays the active element while another window is in front.
          if (!isInvalid && document.activeElement !== target) edit(undefined);
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
          event.stopPropagation();
          edit(undefined);
        }}
      />
      {isInvalid && (
        <p
          id="browser-address-error"
          role="alert"
          className="absolute inset-x-0 top-full z-10 mt-1 rounded-control bg-raised px-2.5 py-1.5 text-small text-danger shadow-floating"
        >
          {t('browser.invalidAddress')}
        </p>
      )}
    </form>
  );
}
