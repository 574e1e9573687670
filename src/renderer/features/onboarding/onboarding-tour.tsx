import { useAtom, useAtomValue } from 'jotai';
import { Dialog } from 'radix-ui';
import { DialogContent } from '#renderer/platform/design/dialog-content.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { processFoldingAtom } from '#renderer/platform/workbench/process-folding.ts';
import { resolveProductDisplayName } from '#shared/profile/product.ts';
import { resolveOnboardingCopy } from './copy.ts';
import { OnboardingPages } from './onboarding-pages.tsx';

/** Welcomes a new user. Skipping the tour ends it for good too. */
export default function OnboardingTour({ onEnd }: { onEnd: () => void }) {
  const [folding, setFolding] = useAtom(processFoldingAtom);
  const locale = useAtomValue(languageAtom);
  const productName = resolveProductDisplayName(locale);
  return (
    <Dialog.Root open onOpenChange={onEnd}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-40 animate-appear bg-scrim" />
        <DialogContent
          aria-describedby={undefined}
          // A click beside the tour is too easily made by accident to end it for good.
          onInteractOutside={(event) => event.preventDefault()}
          className="fixed inset-0 z-40 m-auto flex h-fit max-h-[90vh] w-[calc(100vw-2rem)] max-w-3xl animate-rise flex-col overflow-hidden rounded-card bg-raised shadow-floating outline-none"
        >
          <Dialog.Title className="sr-only">
            {resolveOnboardingCopy({ locale, productName }).labels.regionLabel}
          </Dialog.Title>
          <OnboardingPages
            locale={locale}
            productName={productName}
            initialReadingMode={folding === 'result' ? 'efficient' : 'comfortable'}
            onSkip={onEnd}
            onComplete={({ readingMode }) => {
              setFolding(readingMode === 'efficient' ? 'result' : 'process');
              onEnd();
            }}
          />
        </DialogContent>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
