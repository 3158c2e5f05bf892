-- As they were before the steps that change settings by themselves.
alter table talvo_mindra.database_schemas enable trigger user;
