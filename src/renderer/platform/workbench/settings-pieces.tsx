import { SettingsRow } from './settings-row.tsx';

const statusColors = { success: 'text-success', warning: 'text-warning', error: 'text-danger' };

interface SettingsStatusRowProps {
  label: string;
  value?: string | null;
  isLoading?: boolean;
  status?: keyof typeof statusColors;
}

export function SettingsStatusRow({ label, value, isLoading, status }: SettingsStatusRowProps) {
  return (
    <SettingsRow title={label}>
      <span className={status ? statusColors[status] : 'text-muted'}>
        {isLoading ? '...' : value || '-'}
      </span>
    </SettingsRow>
  );
}
