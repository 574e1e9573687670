import { MicrosoftSetUp } from '../setup/microsoft-set-up.tsx';
import { AccountPage } from './account-page.tsx';

export default function MicrosoftPage({ onBack }: { onBack: () => void }) {
  return <AccountPage service="microsoft" id="ms365" setUp={MicrosoftSetUp} onBack={onBack} />;
}
