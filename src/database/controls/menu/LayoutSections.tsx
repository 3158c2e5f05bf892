/*
 * Combines the layout switch, the current layout's settings and its color rules. Whether the grid
 * is unfolded is local state, while what else appears follows from the view's layout.
 */
import { LayoutTemplate } from 'lucide-react';
import { useState } from 'react';
import { layoutOf } from '../../engine/layouts/layouts';
import type { ViewRecord } from '../../session/stores/viewStore';
import { LayoutGrid } from '../layout/LayoutGrid';
import { LayoutSettings } from '../layout/LayoutSettings';
import { hasLayoutSettings } from '../layout/layoutControls';
import { ColorRules } from './ColorRules';
import { Expander, MenuSection } from './MenuSection';

/** The grid opens above the settings, which may have been scrolled past. */
function reveal(section: HTMLElement | null): void {
  // React calls a ref with the element on mounting and with null on unmounting, hence the `?.`. As
  // a module-level function it keeps its identity, so it does not scroll again on every render, as
  // an inline function would.
  section?.scrollIntoView({ block: 'nearest' });
}

/** The switch to another layout, and the settings of the current one. */
export function LayoutSections({ view }: { view: ViewRecord }) {
  const [showsGrid, setShowsGrid] = useState(false);
  return (
    <>
      {showsGrid && (
        <div ref={reveal}>
          <MenuSection title="Layout">
            <LayoutGrid />
          </MenuSection>
        </div>
      )}
      {hasLayoutSettings(view.view_type) && (
        <MenuSection title="Layout settings">
          <LayoutSettings />
        </MenuSection>
      )}
      {layoutOf(view)?.colorsRows && <ColorRules view={view} />}
      <Expander icon={<LayoutTemplate />} opensAbove isExpanded={showsGrid} onToggle={() => setShowsGrid(!showsGrid)}>
        Layout
      </Expander>
    </>
  );
}
