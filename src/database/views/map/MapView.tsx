/*
 * Plots the rows that have coordinates as pins on a plain canvas and lists them beside it. The
 * chosen place property turns rows into markers, and the measured size of the canvas decides which
 * markers are joined into clusters. Canvas and list share two pieces of state: the open cluster
 * narrows the list to its own markers, and the hovered entry highlights its pin. The choice of
 * property is stored in the view's format.
 */
import { MapPin } from 'lucide-react';
import { useMemo, useState } from 'react';
import { cx } from '../../../kit';
import { handOverFocus } from '../../../kit/hand/focusHandover';
import { getPlaceProperties } from '../../engine/values/propertyLists';
import { useDatabaseSession } from '../../session/session';
import cards from '../cards/cards.module.css';
import { titleOf, viewTitleProperty } from '../cards/rowText';
import type { DatabaseViewProps } from '../registry';
import { useElementHeight, useElementWidth } from '../scrolling/useElementSize';
import { VirtualList } from '../scrolling/VirtualList';
import { colorRuleStyle } from '../shared/colorRuleStyle';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { BarButton, BarSelect, propertyOptions, ViewBar } from '../shared/ViewBar';
import styles from './map.module.css';
import { buildMarkers, centerOf, clusterMarkers, type Marker } from './mapMarkers';

/** Up to this many markers show their names all the time. */
const LABELED_UP_TO = 20;

/**
 * The locale is fixed, so 1234 reads 1,234 whatever the browser's language.
 */
const count = (value: number) => value.toLocaleString('en-US');

/** The rows with coordinates on a plain grid, and their list beside it. */
export function MapView({ view: { format }, properties }: DatabaseViewProps) {
  const session = useDatabaseSession();
  const { actions } = session;
  const rows = useDisplayedRows();
  const places = getPlaceProperties(properties);
  // A stored property that is gone gives way to the first place property. Without any, place is
  // undefined, no markers are built and a hint stands where the canvas would be.
  const place = places.find(({ property_id }) => property_id === format.map_place_property) ?? places[0];
  // A row gives at most one marker, so rows minus markers is the number without coordinates: 10
  // rows with 7 markers leave 3.
  const markers = useMemo(() => buildMarkers(rows, place), [rows, place]);
  const [measureWidth, width] = useElementWidth();
  const [measureHeight, height] = useElementHeight();
  // A width of 0 means the canvas isn't measured yet. Dividing by it would make the merging
  // distance infinite, so there are no clusters until then.
  const clusters = useMemo(
    () => (width > 0 ? clusterMarkers(markers, { width, height }) : []),
    [markers, width, height],
  );
  // Keeps the id of the cluster's first marker, because a resize or a change of the rows builds
  // new arrays that can't be matched by identity.
  const [openClusterId, setOpenClusterId] = useState<string | null>(null);
  // Set by the entries of the list. A marker inside a larger cluster has no pin of its own, so
  // hovering its entry changes nothing on the canvas.
  const [hoveredId, setHoveredId] = useState<string | null>(null);
  // Undefined once no cluster starts with that marker, and the list then goes back to showing all
  // markers. If the marker now stands alone, the list holds just that one.
  const openCluster = clusters.find(([first]) => first.id === openClusterId);
  const listed = openCluster ?? markers;
  const titleProperty = viewTitleProperty(properties);

  // A rule for the place property wins if it yields a class; otherwise the style asked for without
  // a property applies.
  const colorOf = ({ id }: Marker) => {
    const own = colorRuleStyle(session, id, place);
    return own.className ? own : colorRuleStyle(session, id);
  };

  return (
    <div className={styles.map}>
      <ViewBar
        title="Map"
        detail={`${count(markers.length)} mapped · ${count(rows.length - markers.length)} without coordinates`}
      >
        <span className={styles.picker}>
          <MapPin size={14} aria-hidden /> Place
        </span>
        <BarSelect
          aria-label="Map Place property"
          options={place ? propertyOptions(places) : [{ value: '', label: 'No Place property' }]}
          value={place?.property_id ?? ''}
          disabled={!place}
          onValueChange={(id) =>
            void actions.queueViewFormatUpdate({ map_place_property: id, map_zoom: format.map_zoom ?? 'auto' })
          }
        />
      </ViewBar>
      {place ? (
        <div className={styles.frame}>
          <fieldset
            ref={measureWidth}
            className={cx(styles.canvas, markers.length <= LABELED_UP_TO && styles.labeled)}
            aria-label={`${markers.length} mapped places`}
          >
            <div ref={measureHeight} className={styles.gauge} />
            {clusters.map((cluster) => {
              // The first marker stands for the whole cluster: it gives the key, the name in the
              // label and the id that opens it.
              const [marker] = cluster;
              if (cluster.length > 1) {
                return (
                  <button
                    key={marker.id}
                    type="button"
                    className={styles.cluster}
                    style={centerOf(cluster)}
                    aria-label={`List ${cluster.length} markers near ${marker.label}`}
                    aria-pressed={cluster === openCluster}
                    onClick={() => setOpenClusterId(cluster === openCluster ? null : marker.id)}
                  >
                    {count(cluster.length)}
                  </button>
                );
              }
              // With a single marker the centre is its own position, spread after the colour's
              // style so that it can't be overridden. The callout is shifted left by the marker's
              // percentage of its own width: 8 % at the left edge, 92 % at the right, where it
              // therefore reaches back over the canvas.
              const color = colorOf(marker);
              return (
                <button
                  key={marker.id}
                  type="button"
                  className={cx(styles.marker, color.className, marker.id === hoveredId && styles.hovered)}
                  style={{ ...color.style, ...centerOf(cluster) }}
                  title={marker.label}
                  aria-description={`Open map marker for ${marker.label}`}
                  onClick={(event) => actions.openRow(event, marker.row)}
                >
                  <MapPin size={26} aria-hidden />
                  <span className={styles.callout} style={{ translate: `${-marker.left}%` }}>
                    <strong>{marker.label}</strong>
                    {marker.detail !== marker.label && <small>{marker.detail}</small>}
                  </span>
                </button>
              );
            })}
          </fieldset>
          <section ref={handOverFocus} className={styles.list} aria-label="Map marker list">
            <header>
              <h4>Markers</h4>
              <span>{count(listed.length)}</span>
              {openCluster && <BarButton onClick={() => setOpenClusterId(null)}>Show all</BarButton>}
            </header>
            <div className={styles.entries}>
              {listed.length === 0 && <p className={cards.empty}>No mapped rows</p>}
              <VirtualList items={listed} itemHeight={48}>
                {(marker) => (
                  <button
                    type="button"
                    className={cx(styles.entry, colorOf(marker).className)}
                    style={colorOf(marker).style}
                    onPointerEnter={() => setHoveredId(marker.id)}
                    onPointerLeave={() => setHoveredId(null)}
                    onClick={(event) => actions.openRow(event, marker.row)}
                  >
                    <strong>{marker.label}</strong>
                    <small>
                      {marker.detail !== marker.label && `${marker.detail} · `}
                      {titleOf(marker.row, titleProperty)}
                    </small>
                  </button>
                )}
              </VirtualList>
            </div>
          </section>
        </div>
      ) : (
        <p className={cx(cards.empty, styles.hint)}>
          <MapPin size={24} aria-hidden />
          Add a Place property to plot database rows on a map.
        </p>
      )}
    </div>
  );
}
