export { PlaceCellEditor } from './PlaceCellEditor';
export { PlaceFields } from './PlaceFields';
