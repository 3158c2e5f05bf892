export { readTaskSentence as default } from './readTaskSentence';
