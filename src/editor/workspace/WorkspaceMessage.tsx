import { StatePanel, type StatePanelProps } from '../../kit/States';

/** Stands in a page's place and says why there is none. */
export function WorkspaceMessage({ className = '', ...props }: Omit<StatePanelProps, 'heading'>) {
  return (
    <div className="empty-state-container">
      <StatePanel heading="h1" className={`empty-state ${className}`} {...props} />
    </div>
  );
}
