export { normalizeProvider } from './models/providers';
export { UniversalModelSelector } from './models/UniversalModelSelector';
export { useModelOptions } from './models/useModelOptions';
