export { textBeside as default } from './textBeside';
