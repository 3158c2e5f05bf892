-- The last renewal of a session whose access token was used: its reply has arrived, so the refresh token before it is spent.
alter table auth.sessions add column used_number int not null default 0;
update auth.sessions set used_number = refresh_number;
