import { GoogleSetUp } from '../setup/google-set-up.tsx';
import { AccountPage } from './account-page.tsx';

export default function GooglePage({ onBack }: { onBack: () => void }) {
  return <AccountPage service="google" id="google" setUp={GoogleSetUp} onBack={onBack} />;
}
