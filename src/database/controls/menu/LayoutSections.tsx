import { LayoutTemplate } from 'lucide-react';
import { useState } from 'react';
import type { ViewRecord } from '../../session/stores/viewStore';
import { LayoutGrid } from '../layout/LayoutGrid';
import { LayoutSettings } from '../layout/LayoutSettings';
import { hasLayoutSettings } from '../layout/layoutControls';
import { ColorRules } from './ColorRules';
import { Expander, MenuSection } from './MenuSection';

/** The switch to another layout, and the settings of the current one. */
export function LayoutSections({ view }: { view: ViewRecord }) {
  const [showsGrid, setShowsGrid] = useState(false);
  const layout = view.view_type;
  return (
    <>
      {hasLayoutSettings(layout) && (
        <MenuSection title="Layout settings">
          <LayoutSettings />
        </MenuSection>
      )}
      {hasLayoutSettings(layout) && layout !== 'form' && <ColorRules view={view} />}
      <Expander icon={<LayoutTemplate />} isExpanded={showsGrid} onToggle={() => setShowsGrid(!showsGrid)}>
        Layout
      </Expander>
      {showsGrid && <LayoutGrid />}
    </>
  );
}
