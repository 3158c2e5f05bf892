export { placeMentions as default } from './placeMentions';
